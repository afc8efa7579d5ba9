/*
 * Runs the account against a test service, a test keyring and a clock that the tests move by hand.
 * Tokens reach it in two ways, from the keyring by load() and from a person by sign_in(), and the
 * tests let the two meet, fail or come late. They then look at the session's token, the store and
 * the requests sent. What the keyring has in the end is read after end(), for it is written in the
 * background.
 */
#include "connection/account.h"

#include <future>

#include "connection/connection_fixture.h"
#include "connection/message_line.h"
#include "connection/upkeep.h"
#include "core/keyring.h"

namespace pexlo {

namespace {

// Serves both as the service's answer and as the profile kept in the store. Tests for another
// account change only the username, since the owner is noted as origin and username.
constexpr auto profile =
    R"({"username":"sam","displayName":"Sam","avatarUrl":null,"rated":1,"library":2,"followers":3})";

// The keyring's entry as the account reads it. An empty history means that the entry does not say
// which history it came with.
Secret kept(const std::string& token, const std::string& origin = "https://service.test",
            const std::string& history = "")
{
    return Secret(write_json({{"origin", origin}, {"token", token}, {"history", history}}));
}

// Blocks until the keyring has answered or two seconds have passed on the test's clock, so with a
// locked keyring it must run beside the thread that moves the clock.
void load_account(Core& core)
{
    core.connection->account->load();
    core.connection->account->await_briefly();
}

class AccountTest : public ConnectionTest {
protected:
    AccountTest() { core->api->set_token({}); }

    // Sam has played, the service has not heard of it, and the token is gone.
    void leave_history()
    {
        // With no owner noted yet, sign_in() does not ask for the profile. It is read_profile()
        // that notes the owner, and without that note the history would belong to nobody.
        service->answer("GET /profile", profile);
        ASSERT_TRUE(core->connection->account->sign_in(Secret::copy_of("old")));
        ASSERT_TRUE(core->connection->account->read_profile());
        auto game = std::make_shared<ScannedGame>(ScannedGame{.external_id = "1", .name = "Foo"});
        ASSERT_TRUE(core->store->record_session({game, 1'700'000'000, 1'700'000'600, 480}));
        // Only the session loses its token. The store keeps owner, profile and play time, as it
        // would if the keyring had lost its entry.
        core->api->set_token({});
        service->take_all();
    }
    // To its end: a bell still rings for the one before.
    void load()
    {
        core->connection->account->load();
        (void)core->connection->account->await_signed_in();
    }
    // Both are needed for somebody who was signed in: a profile without a token makes the account
    // wait for a keyring that starts late.
    void keep_account(const Secret& token)
    {
        ASSERT_TRUE(pc.secrets->write("device-token", token));
        ASSERT_TRUE(core->store->kv_set("profile", profile));
    }
    // What the system has after the end.
    KeptToken token_kept() const
    {
        // Call it after end(), when the background task has written the last wish. at() throws
        // where there is no entry.
        return from_json<KeptToken>(pc.secrets->secrets.lock()->at("device-token").reveal()).value();
    }
    bool signed_in() const { return core->api->has_token() && core->app->profile.copy(); }
};

// A keyring that asks the person for its password before it gives anything.
class LockedKeyring final : public SecretStore {
public:
    // Holds up the loading task until the test unlocks it. It can be read once only, for a promise
    // gives out its future a single time.
    Result<std::optional<Secret>> read(std::string_view) override
    {
        unlocked.get_future().wait();
        return kept("token");
    }
    Result<> write(std::string_view, const Secret&) override { return {}; }
    Result<> remove(std::string_view) override { return {}; }

    std::promise<void> unlocked;
};

class LockedKeyringTest : public ConnectionTest {
protected:
    // The keyring is made in the argument for the base class, before any member of this class
    // exists. That is why it is kept in a static one, which each test fills anew.
    LockedKeyringTest() : ConnectionTest(keyring_ = std::make_shared<LockedKeyring>())
    {
        core->api->set_token({});
    }
    LockedKeyring& keyring() { return *keyring_; }

private:
    static inline std::shared_ptr<LockedKeyring> keyring_;
};

}

// The window opens meanwhile, and leaves the pairing view by itself.
TEST_F(LockedKeyringTest, ThePageHearsOfTheAccountOnceItIsUnlocked)
{
    ASSERT_TRUE(core->store->replace_installed(
        {{.external_id = "1", .name = "Foo", .source = GameSource::Steam}}, 1));
    core->library->games_scanned.emit();
    auto load = std::async([&] { load_account(*core); });
    // This uses up the patience of await_briefly(), which returns though the keyring is still
    // locked.
    pass(Seconds(2), 2);
    load.get();
    EXPECT_FALSE(core->api->has_token());
    keyring().unlocked.set_value();
    service->await("POST /library");
    EXPECT_TRUE(core->api->has_token());
    // The event goes out before the library is synced, so it is there once the request has come. A
    // second one would come only after a keyring that first answered with nothing.
    EXPECT_EQ(shell.count("app:changed"), 1u);
}

TEST_F(LockedKeyringTest, WhatIsDoneOnceAtTheStartWaitsForIt)
{
    auto load = std::async([&] { load_account(*core); });
    pass(Seconds(2), 2);
    load.get();
    // Both begin while there is no token, and what they send once must neither be lost nor go out
    // before the unlocking.
    core->connection->messages->begin();
    begin_upkeep(*core);
    pass(Seconds(10), 3);
    clock->await_sleepers(3);
    keyring().unlocked.set_value();
    service->await("PUT /app/device/specs");
    service->await("GET /profile");
}

TEST_F(LockedKeyringTest, WhoeverSignsInMeanwhileGetsTheirMessages)
{
    auto load = std::async([&] { load_account(*core); });
    pass(Seconds(2), 2);
    load.get();
    core->connection->messages->begin();
    clock->await_sleepers(2);
    // The store is new, so no owner has to be compared and the token counts at once. The keyring's
    // token, which comes later, finds that somebody has signed in and is dropped.
    ASSERT_TRUE(core->connection->account->sign_in(Secret("new")));
    service->await("PUT /app/device/specs");
    keyring().unlocked.set_value();
}

TEST_F(LockedKeyringTest, TheProgramEndsWithoutIt)
{
    auto load = std::async([&] { load_account(*core); });
    pass(Seconds(2), 2);
    load.get();
    // The end must not wait for the person's password. Only afterwards is the blocked read let go.
    end();
    keyring().unlocked.set_value();
}

TEST_F(AccountTest, LastsOverARestart)
{
    keep_account(kept("token"));
    ASSERT_TRUE(core->store->kv_set("last_ok_at", "1700000000"));
    // The entry names no history, but neither history nor settings are in the store, so it is
    // accepted without asking whose it is.
    load();
    EXPECT_TRUE(signed_in());
    EXPECT_EQ(core->app->profile.copy()->displayName, "Sam");
    EXPECT_EQ(core->app->sync.copy().lastOkAt, "2023-11-14T22:13:20Z");
}

TEST_F(AccountTest, IsNotShownWithoutItsToken)
{
    // The entry itself is not empty, so the account does not wait for a later keyring, but a token
    // of blanks counts as none.
    for (std::string token : {"", "  "}) {
        keep_account(kept(token));
        load();
        EXPECT_FALSE(core->api->has_token());
        EXPECT_FALSE(core->app->profile.copy());
    }
    keep_account(kept("token"));
    pc.secrets->broken = true;
    load();
    EXPECT_FALSE(core->api->has_token());
}

TEST_F(AccountTest, AwaitsAKeyringThatStartsLater)
{
    auto& account = *core->connection->account;
    for (bool comes : {false, true}) { // whoever is signed in has more going on
        ASSERT_TRUE(pc.secrets->remove("device-token"));
        ASSERT_TRUE(core->store->kv_set("profile", profile));
        core->api->set_token({});
        account.load();
        // The flag shows that the first look found nothing. Were the token put in earlier, that
        // look could find it and the wait would go untested.
        while (!account.awaits_keyring())
            std::this_thread::yield();
        if (comes)
            keep_account(kept("token"));
        // Looks are two seconds apart, so one such step finds the token. Two minutes in one step
        // reach the limit, and the empty answer then stands.
        pass(comes ? Seconds(2) : Minutes(2));
        EXPECT_EQ(account.await_signed_in(), comes);
        while (account.awaits_keyring()) // the account is there a moment before
            std::this_thread::yield();
    }
}

TEST_F(AccountTest, ATokenOfAnotherServiceIsNeitherSentNorLost)
{
    keep_account(kept("token", "https://other.test"));
    load();
    EXPECT_FALSE(core->api->has_token());
    EXPECT_EQ(core->store->kv_get("profile"), profile);
    // Ends the background tasks first, so that a late request or removal would be seen too.
    end();
    EXPECT_TRUE(service->take_all().empty());
    EXPECT_TRUE(pc.secrets->secrets.lock()->contains("device-token"));
}

// Another desktop's keyring has the sign-in of whoever was here before.
TEST_F(AccountTest, ATokenCountsWithTheHistoryThatItCameWith)
{
    auto loads = [&](const std::string& history) {
        core->api->set_token({});
        keep_account(kept("token", "https://service.test", history));
        load();
        return core->api->has_token();
    };
    // Settings make this an old history, so from here on the token must prove that it belongs to
    // it.
    ASSERT_TRUE(core->store->kv_set("settings", "{}"));
    EXPECT_FALSE(loads("of somebody before"));
    EXPECT_TRUE(loads(*core->store->id()));

    // Earlier versions did not keep whose it is.
    EXPECT_FALSE(loads("")) << "signed out before";
    service->answer("GET /profile", profile);
    // The service says sam and the store says kim, so the token is refused.
    ASSERT_TRUE(core->store->kv_set("account", "https://service.test kim"));
    EXPECT_FALSE(loads(""));
    ASSERT_TRUE(core->store->kv_delete("settings")); // nobody has ended the first steps
    // The settings are gone, but the store's own history key still marks it as an old one.
    EXPECT_FALSE(loads("of somebody before"));
    ASSERT_TRUE(core->store->kv_set("account", "https://service.test sam"));
    EXPECT_TRUE(loads(""));
    auto history = *core->store->id();
    end();
    // Once the service had confirmed the owner, the entry was written again with this history's
    // id, so the next start need not ask.
    EXPECT_EQ(token_kept().history, history);
}

TEST_F(AccountTest, TheSameAccountFindsItsHistoryAgain)
{
    leave_history();
    ASSERT_TRUE(core->connection->account->sign_in(Secret::copy_of("new")));
    EXPECT_TRUE(core->api->has_token());
    EXPECT_EQ(core->store->pending_session_count(), 1);
}

TEST_F(AccountTest, AnotherAccountGetsNothingOfTheHistory)
{
    leave_history();
    // Counts as being offline, so sign_in() keeps asking every ten seconds and does not return.
    service->answer("GET /profile", "", 503);
    auto signing_in = std::async([&] { return core->connection->account->sign_in(Secret::copy_of("new")); });
    service->await("GET /profile");
    EXPECT_FALSE(core->api->has_token()) << "nothing goes out before it is known whose the token is";
    EXPECT_EQ(core->store->pending_session_count(), 1);

    // What is asked of the keyring at the sign-out has been asked by then.
    core->signed_out.listen([&] { EXPECT_TRUE(keep_in_keyring(*core, "something else", {})); });
    auto other = read_json(profile);
    other["username"] = "kim";
    service->answer("GET /profile", write_json(other));
    // The next question comes only when the test's clock has moved on by ten seconds, so it is
    // moved until the sign-in is through.
    while (signing_in.wait_for(Milliseconds(1)) != std::future_status::ready)
        clock->advance(Seconds(10));
    ASSERT_TRUE(signing_in.get());
    EXPECT_TRUE(core->api->has_token());
    EXPECT_EQ(core->store->pending_session_count(), 0);
    EXPECT_TRUE(core->store->library_games()->empty());
    end();
    EXPECT_EQ(token_kept().token.reveal(), "new");
    // Signing out asks for a removal in the background, but that task needs the lock which
    // sign_in() holds until the new token is set. It then finds the new one to keep.
    EXPECT_FALSE(pc.secrets->removed.lock()->contains("device-token")) << "it might come after the new one";
}

TEST_F(AccountTest, NobodySignsInWhereAnothersHistoryCannotBeDeleted)
{
    leave_history();
    auto owner = core->store->kv_get("account");
    // Puts the owner back during the sign-out, as if the deletion had failed. sign_in() looks for
    // just that before it takes the token.
    core->signed_out.listen([&] { EXPECT_TRUE(core->store->kv_set("account", *owner)); });
    auto other = read_json(profile);
    other["username"] = "kim";
    service->answer("GET /profile", write_json(other));
    auto signed_in = core->connection->account->sign_in(Secret::copy_of("new"));
    EXPECT_EQ(signed_in.error().kind(), Error::Kind::Said);
    EXPECT_FALSE(core->api->has_token());
    // With no owner left there is nobody to compare with, and the same token is accepted.
    core->store->kv_delete("account").value();
    EXPECT_TRUE(core->connection->account->sign_in(Secret::copy_of("new")));
}

// The service took the token back while two requests were on their way. By the time the second one is
// refused, somebody else has signed in.
TEST_F(AccountTest, LeavesWithItsTokenAndNothingDisturbsTheNext)
{
    service->answer("GET /profile", profile);
    auto& account = *core->connection->account;
    ASSERT_TRUE(account.sign_in(Secret::copy_of("old")));
    ASSERT_TRUE(account.read_profile());
    ASSERT_TRUE(core->store->kv_set("settings", "{}"));
    ASSERT_TRUE(core->store->replace_installed(
        {{.external_id = "1", .name = "Foo", .source = GameSource::Steam}}, 1));

    // Holds back the answer, so that this request goes out with the old token and is refused under
    // the new one.
    service->hold("GET /late");
    std::promise<Result<>> late;
    core->run(
        [&] { late.set_value(core->api->send({.unauthorized = Unauthorized::SignsOut, .path = "/late"})); });
    service->await("GET /late");
    service->answer("GET /refused", "", 401);
    std::promise<void> gone;
    // The promise can be set once only, so a second sign-out, caused by the late refusal, would
    // throw here.
    core->signed_out.listen([&] { gone.set_value(); });
    EXPECT_EQ(core->api->send({.unauthorized = Unauthorized::SignsOut, .path = "/refused"}), unpaired());
    gone.get_future().wait();
    EXPECT_FALSE(core->api->has_token());
    EXPECT_FALSE(core->app->profile.copy());
    EXPECT_TRUE(core->store->library_games()->empty());
    EXPECT_EQ(core->store->kv_get("profile"), std::nullopt);
    // Settings belong to the PC and outlast the account, unlike its profile and games.
    EXPECT_EQ(core->store->kv_get("settings"), "{}");

    ASSERT_TRUE(account.sign_in(Secret::copy_of("new")));
    service->answer("GET /late", "", 401);
    // A refusal of the old token says nothing about the new one, so it is reported as being
    // offline and signs nobody out.
    EXPECT_EQ(late.get_future().get(), offline());
    end();
    EXPECT_EQ(token_kept().token.reveal(), "new");
}

}
