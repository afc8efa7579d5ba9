/*
 * Drives the set-up, reset, recovery and sign-out of this PC's encryption keys, and the pinning of
 * friends' keys, against a fake service, keyring and clock. Many of the own-key tests bring
 * account and keyring into some state, let a request or a keyring access fail or be overtaken,
 * then call start() and look at what setup_e2e_keys makes of the keyring entry, the store's rows
 * and the published identity. Here `account` is what the service holds, and publish_elsewhere()
 * acts as another device of that account. Three SecretStore wrappers set the moment of trouble:
 * one blocks reads, one lets something happen during a write, one runs out of writes. The friends'
 * tests change the records the service hands out and check which keys still count.
 */
#include <future>

#include <fmt/format.h>

#include "e2e/e2e_fixture.h"
#include "e2e/formats/handoff.h"
#include "e2e/keys/peers.h"

namespace pexlo {
namespace {

using testing::IsEmpty;

class OwnKeysTest : public E2eTest {
protected:
    std::string set_up() { return setup_e2e_keys(*core).state; }

    // Ties three things together: the recovery key as the person sees it must open the backup the
    // service holds, and the keys inside must equal the published ones. It needs loaded keys and
    // an account with identity and backup, since it takes their values unchecked.
    bool shown_key_opens_the_backup()
    {
        auto mine = account.copy();
        auto keys = restore_identity_backup(*uuid_bytes(own_id), recovery_key_view(*core).value().key,
                                            base64_decode(mine.backup.value()).value());
        return keys && keys->published == verify_published_identity(mine.identity.value()).value().keys;
    }
};

// It gives nothing before the person has answered its question.
class AskingKeyring final : public SecretStore {
public:
    AskingKeyring(std::shared_ptr<SecretStore> kept, std::shared_future<void> answered)
        : kept_(std::move(kept)), answered_(std::move(answered))
    {}
    Result<std::optional<Secret>> read(std::string_view name) override
    {
        // The future is shared and stays ready once set, so a single answer releases the reads
        // that wait now and lets later ones through at once.
        answered_.wait();
        return kept_->read(name);
    }
    Result<> write(std::string_view name, const Secret& secret) override
    {
        return kept_->write(name, secret);
    }
    Result<> remove(std::string_view name) override { return kept_->remove(name); }

private:
    const std::shared_ptr<SecretStore> kept_;
    const std::shared_future<void> answered_;
};

// The set-up gives up waiting, leaves one background read behind through
// set_up_once_keyring_answers, and that read finishes the job after the answer.
TEST_F(OwnKeysTest, KeysAreSetUpAsSoonAsTheKeyringsQuestionIsAnswered)
{
    std::promise<void> answer;
    keyring = std::make_shared<AskingKeyring>(pc.secrets, answer.get_future().share());
    start();
    auto early = std::async([&] { return set_up(); });
    // The set-up must already be waiting on the clock. If time moved first, its 30 seconds would
    // start afterwards and early.get() would not return.
    clock->await_sleepers(1);
    // As long as `patience` in keyring_entry.cpp, the wait for a keyring that has not yet been
    // found silent.
    clock->advance(Seconds(30));
    EXPECT_EQ(early.get(), "unavailable");
    EXPECT_EQ(set_up(), "unavailable"); // at once, and with no further question: the clock stands still
    answer.set_value();
    // Nothing here calls set_up() again: await_keyring returns true in the background and runs
    // setup_e2e_keys itself, which publishes the first keys.
    service->await("PUT /app/e2e/me");
}

// What was sealed with earlier ones is sealed anew, so the first keys of whoever signs in next must not
// count.
TEST_F(OwnKeysTest, OnlyOtherKeysOfTheSameAccountReplaceAny)
{
    int replaced = 0;
    core->e2e->keys_replaced.listen([&] { ++replaced; });
    set_up();
    // A sign-out by the person deletes the rows under "e2e.", the pin of the own keys among them.
    // remember_own_keys then finds no pin and reports no replacement.
    core->sign_out(SignOut::ByPerson);
    core->api->set_token(Secret::copy_of("another's"));
    // The account holds no identity again, so the set-up makes keys instead of ending in
    // "restore".
    account.set({own_id});
    EXPECT_EQ(set_up(), "ready");
    EXPECT_EQ(replaced, 0);
    // Now the pin of the previous keys is there and does not hold for the new ones, which makes
    // install_e2e_identity emit keys_replaced.
    ASSERT_TRUE(reset_e2e_keys(*core));
    EXPECT_EQ(replaced, 1);
}

// Follows the flags through a first set-up, a restart and a reset. offerPhone needs the state
// "ready", a recovery key still to be saved and a phone not yet offered.
TEST_F(OwnKeysTest, TheFirstPcMakesKeysAndFindsThemAgain)
{
    EXPECT_EQ(to_json(setup_e2e_keys(*core)),
              R"({"state":"ready","recoveryPending":true,"offerPhone":true,"generation":1})");
    // The name comes from the service's answer to the PUT; make_new_identity itself fills in just
    // the keys and the user id.
    EXPECT_EQ(loaded_e2e_identity(*core)->username, "sam");
    EXPECT_TRUE(shown_key_opens_the_backup());
    mark_phone_offered(*core);

    start();
    EXPECT_EQ(to_json(setup_e2e_keys(*core)),
              R"({"state":"ready","recoveryPending":true,"offerPhone":false,"generation":1})");
    // The keyring's keys equal the published ones, so they are installed without being published
    // again.
    EXPECT_EQ(asked("PUT /app/e2e/me"), 0u);
    // Clears the pending flag, so that the `true` below can come from the reset alone.
    // make_new_identity also writes phone_offered as false, which brings the offer back, and
    // counts the generation from 1 to 2.
    confirm_recovery_saved(*core);
    EXPECT_EQ(to_json(reset_e2e_keys(*core).value()),
              R"({"state":"ready","recoveryPending":true,"offerPhone":true,"generation":2})");
    EXPECT_TRUE(shown_key_opens_the_backup());
}

TEST_F(OwnKeysTest, KeysGiveWayToNewerOnesOnlyAndComeBackByRecoveryKey)
{
    set_up();
    ASSERT_TRUE(reset_e2e_keys(*core));
    auto entry = keyring_entry();
    // Generation 1 is below this PC's 2, so gives_way is false and the next set-up publishes the
    // keyring's keys over it.
    publish_elsewhere(1);
    start();
    EXPECT_EQ(set_up(), "ready");
    EXPECT_TRUE(shown_key_opens_the_backup());

    auto old_backup = account.copy().backup;
    auto old_key = recovery_key_view(*core).value().key;
    // Generation 3 is above 2: from here on the keyring's keys are outdated and the state becomes
    // "restore".
    auto newer = publish_elsewhere(3);
    start();
    EXPECT_THAT(ensure_e2e_keys(*core).error().message(),
                testing::StartsWith("This account has encryption keys"));
    EXPECT_THAT(restore_e2e_keys(*core, Secret("ABCD")).error().message(),
                testing::StartsWith("That is not a recovery key"));
    // A service that hands out the backup of keys that were given up.
    auto backup = std::exchange(account.lock()->backup, old_backup);
    // The old key does open the old backup, but the keys inside are of generation 2 and the
    // published ones of generation 3, so is_published turns them down.
    EXPECT_EQ(restore_e2e_keys(*core, old_key).error().message(),
              "That recovery key does not open this account's keys.");
    // The comparison comes before take_over, so a failed attempt has not touched the keyring.
    EXPECT_EQ(keyring_entry(), entry);

    account.lock()->backup = backup;
    EXPECT_EQ(to_json(restore_e2e_keys(*core, recovery_key_text(newer.keys)).value()),
              R"({"state":"ready","recoveryPending":false,"offerPhone":false,"generation":3})");
    // Shows that the restored keys reached the keyring and not just memory.
    start();
    EXPECT_EQ(set_up(), "ready");
}

TEST_F(OwnKeysTest, NewKeysThatFollowAtOnceAreNoticedToo)
{
    setup_e2e_keys(*core);
    // The clock stands still between the rounds although looks are a minute apart. Generation 3 is
    // noticed because installing generation 2 resets looked_for_newer_at; else is_due would say no
    // and the old keys would stay loaded.
    for (std::uint32_t generation : {2, 3}) {
        auto other = publish_elsewhere(generation);
        EXPECT_TRUE(gives_way_to_newer_keys(*core)) << generation;
        ASSERT_TRUE(restore_e2e_keys(*core, recovery_key_text(other.keys)));
    }
}

// Whether or not the lost PUT arrived, the new keys wait in the keyring with the unconfirmed flag.
// If the service has them, the next set-up just installs them; if not, it publishes the same keys
// again.
TEST_F(OwnKeysTest, APublicationWithoutAnAnswerIsSettledByTheNextSetUp)
{
    for (bool first_keys : {true, false})
        for (bool arrived : {true, false}) {
            if (first_keys) {
                core->sign_out(SignOut::ByPerson);
                account.set({own_id});
                start();
            }
            // The generation the interrupted call will use. The two first set-ups use 1 each, the
            // two resets then 2 and 3; the set-up after the restart must end with that same
            // number, not one higher.
            auto generation = first_keys ? 1 : account.copy().identity->generation + 1;
            service->answer("PUT /app/e2e/me", [&](const HttpRequest& request) {
                if (arrived)
                    take_publication(request);
                return std::nullopt;
            });
            first_keys ? (void)set_up() : (void)reset_e2e_keys(*core);
            EXPECT_EQ(e2e_status_snapshot(*core).state, "unavailable");
            // The keys are not loaded while the outcome is open, so nobody is shown a recovery key
            // for keys that may yet be dropped.
            EXPECT_FALSE(recovery_key_view(*core));

            start();
            auto status = setup_e2e_keys(*core);
            EXPECT_EQ(std::tuple(status.state, status.generation, status.recoveryPending),
                      std::tuple("ready", generation, true));
            EXPECT_TRUE(shown_key_opens_the_backup());
        }
}

TEST_F(OwnKeysTest, KeysThatWereNeverConfirmedDoNotReplaceAnotherDevicesKeys)
{
    service->answer("PUT /app/e2e/me", "", 503);
    EXPECT_EQ(set_up(), "unavailable");
    // Both sets have generation 1. On a tie gives_way decides for the published keys if they
    // verify and differ from the local ones, so this PC must not publish over them.
    publish_elsewhere(1);
    start();
    EXPECT_EQ(set_up(), "restore");
    EXPECT_EQ(asked("PUT /app/e2e/me"), 0u);
}

TEST_F(OwnKeysTest, ARefusedResetLeavesEverythingAsItWas)
{
    set_up();
    // Leaves "pending" unset and "offered" set, the reverse of what make_new_identity writes. A
    // reset that forgot to put the flags back would therefore show in `before`.
    finish_recovery_offer_phone(Stay(*core));
    auto before = std::tuple(keyring_entry(), core->store->kv_prefix("e2e."), loaded_e2e_identity(*core));
    // Either status is a plain refusal, not an open outcome, so the former entry and flags are put
    // back at once.
    for (int status : {409, 401}) {
        service->answer("PUT /app/e2e/me", "", status);
        EXPECT_FALSE(reset_e2e_keys(*core));
        EXPECT_EQ(std::tuple(keyring_entry(), core->store->kv_prefix("e2e."), loaded_e2e_identity(*core)),
                  before);
    }
    // The PUT is sent with Unauthorized::IsRejected: its 401 fails the reset but does not end the
    // session.
    EXPECT_TRUE(core->api->has_token());

    // Busy when it is asked for the second time, whether another device was quicker.
    int looks = 0;
    // The first look is the reset's own fetch, the second is check_nobody_was_quicker before
    // publishing. By the second, the keyring already holds the new keys, so the earlier entry has
    // to be put back.
    service->answer("GET /app/e2e/me", [&](const HttpRequest&) {
        return HttpAnswer{.status = ++looks == 2 ? 503 : 200, .body = to_json(account.copy())};
    });
    EXPECT_EQ(reset_e2e_keys(*core), offline());
    EXPECT_EQ(std::tuple(keyring_entry(), core->store->kv_prefix("e2e."), loaded_e2e_identity(*core)),
              before);
}

// One more than UINT32_MAX wraps to 0, which other devices would take for older keys. The reset
// stops before it makes any keys.
TEST_F(OwnKeysTest, TheLastGenerationIsNotFollowedByTheFirst)
{
    publish_elsewhere(UINT32_MAX);
    EXPECT_FALSE(reset_e2e_keys(*core));
    EXPECT_EQ(asked("PUT /app/e2e/me"), 0u);
}

// A keyring that asks for its password when something is written, while `meanwhile` happens.
class SlowKeyring final : public SecretStore {
public:
    // Holds the keyring by reference, so that one must outlive this object.
    SlowKeyring(SecretStore& keyring, std::function<void()> meanwhile)
        : keyring_(keyring), meanwhile_(std::move(meanwhile))
    {}

    Result<std::optional<Secret>> read(std::string_view name) override { return keyring_.read(name); }
    Result<> write(std::string_view name, const Secret& secret) override
    {
        // Swapping in an empty function first makes `meanwhile` run at the first write and not
        // again. It runs before the entry is stored, between the set-up's first look at the
        // account and its second.
        std::exchange(meanwhile_, [] {})();
        return keyring_.write(name, secret);
    }
    Result<> remove(std::string_view name) override { return keyring_.remove(name); }

private:
    SecretStore& keyring_;
    std::function<void()> meanwhile_;
};

// Covers three moments at which the other device's keys can come: before this PC publishes, right
// after its PUT, and after its set-up is complete. This PC gives way in each.
TEST_F(OwnKeysTest, TwoDevicesThatSetANewAccountUpTogetherEndWithTheSameKeys)
{
    auto gave_way = R"({"state":"restore","recoveryPending":false,"offerPhone":false,"generation":0})";
    keyring = std::make_shared<SlowKeyring>(*pc.secrets, [&] { publish_elsewhere(1); });
    start();
    // The second look finds the other keys and yields 409, the empty entry from before is put
    // back, and setup_e2e_keys runs set_up once more, which ends in "restore".
    EXPECT_EQ(to_json(setup_e2e_keys(*core)), gave_way);
    EXPECT_EQ(std::pair(keyring_entry(), asked("PUT /app/e2e/me")), std::pair(std::string(), std::size_t(0)));

    // Both have looked before either publishes, and the other one's keys come last.
    account.set({own_id});
    // The PUT succeeds and is overwritten before its answer is handled. The look after publishing
    // finds this out; the one before could not.
    service->answer("PUT /app/e2e/me", [&](const HttpRequest& request) {
        auto taken = take_publication(request);
        publish_elsewhere(1);
        return taken;
    });
    EXPECT_EQ(to_json(setup_e2e_keys(*core)), gave_way);
    EXPECT_EQ(std::pair(keyring_entry(), asked("PUT /app/e2e/me")), std::pair(std::string(), std::size_t(1)));

    // They come even later.
    account.set({own_id});
    start();
    EXPECT_EQ(set_up(), "ready");
    publish_elsewhere(1);
    start();
    EXPECT_EQ(set_up(), "restore");
    EXPECT_EQ(asked("PUT /app/e2e/me"), 0u);
}

TEST_F(OwnKeysTest, AResetThatIsRefusedAfterACrashGivesTheEarlierKeysBack)
{
    set_up();
    auto before = keyring_entry();
    // No answer leaves the outcome open, so the new entry stays in the keyring and the earlier one
    // stays in the store, sealed with the new keys.
    service->answer("PUT /app/e2e/me", [](const HttpRequest&) { return std::nullopt; });
    EXPECT_FALSE(reset_e2e_keys(*core));
    EXPECT_NE(keyring_entry(), before);
    service->answer("PUT /app/e2e/me", "", 422);
    start();
    // The set-up tries to publish generation 2 and is refused for good. It then unseals the
    // earlier entry, puts it back and starts over with generation 1, which is still the published
    // one.
    service->answer("PUT /app/e2e/me", "", 422);
    EXPECT_EQ(set_up(), "ready");
    EXPECT_EQ(keyring_entry(), before);
}

// The scan is asked for because of the pin of this PC's former keys. The second round shows that a
// session ended by the service does not lift that demand: the keyring entry goes, the pin row
// stays.
TEST_F(OwnKeysTest, KeysThatReplaceThisPcsComeOnlyFromADeviceThatScannedItsCode)
{
    for (bool after_a_refused_session : {false, true}) {
        core->sign_out(SignOut::ByPerson);
        account.set({own_id});
        start();
        set_up();
        if (after_a_refused_session)
            core->sign_out(SignOut::ByService);
        auto strangers = publish_elsewhere(2);
        start();
        auto status = setup_e2e_keys(*core);
        EXPECT_EQ(std::tuple(status.state, status.replaced), std::tuple("restore", true));
        // Adopting consumes the identity, so each attempt gets its own, made by a round trip
        // through the secret bytes.
        auto adopt = [&](bool scanned) {
            auto copy =
                *identity_from_secret(identity_secret_bytes(strangers.keys, strangers.user_id).reveal());
            return adopt_handed_keys(Stay(*core), std::move(copy), scanned);
        };
        auto entry = keyring_entry();
        EXPECT_EQ(adopt(false), link_error(LinkError::NotScanned));
        // The refusal comes before take_over, so the entry is unchanged.
        EXPECT_EQ(keyring_entry(), entry);
        EXPECT_TRUE(adopt(true));
        EXPECT_FALSE(setup_e2e_keys(*core).replaced);
    }
}

TEST_F(OwnKeysTest, WhatAPageKeepsOpensWithoutTheServiceAndNotAfterASignOut)
{
    set_up();
    auto key = key_for_kept_texts(*core).value().copy();
    start();
    service->answer("GET /app/e2e/me", "", 503);
    EXPECT_EQ(set_up(), "unavailable");
    // Without loaded keys the key is derived from the keyring's entry. User id, secret and purpose
    // are the same, and so is the result.
    EXPECT_EQ(key_for_kept_texts(*core).value().reveal(), key.reveal());
    // Marks the entry as left over. The next load removes it before reading, so no identity is
    // found to derive from.
    core->sign_out(SignOut::ByService);
    EXPECT_FALSE(key_for_kept_texts(*core));
}

// An unreadable keyring must not pass for an empty one: the set-up and the reset both stop at the
// failed read, before they make or publish keys.
TEST_F(OwnKeysTest, ALockedKeyringIsNoReasonToGiveKeysUp)
{
    set_up();
    start();
    pc.secrets->broken = true;
    EXPECT_EQ(set_up(), "unavailable");
    EXPECT_FALSE(reset_e2e_keys(*core));
    EXPECT_EQ(asked("PUT /app/e2e/me"), 0u);
    pc.secrets->broken = false;
    EXPECT_TRUE(ensure_e2e_keys(*core));
}

// Each sign-out happens while a request is under way. The Stay taken before it no longer lasts, so
// what comes back is not kept, whether the service took the keys or refused them.
TEST_F(OwnKeysTest, NothingIsKeptForAnAccountThatLeftMeanwhile)
{
    set_up();
    // The answer is already in the client's hands, so only the encryption itself can notice.
    auto leave = [&] { forget_e2e_on_sign_out(*core, SignOut::ByPerson); };
    for (int status : {200, 409}) {
        service->answer("PUT /app/e2e/me", [&](const HttpRequest& request) {
            leave();
            return status == 200 ? take_publication(request) : HttpAnswer{.status = status};
        });
        EXPECT_FALSE(reset_e2e_keys(*core));
        EXPECT_FALSE(loaded_e2e_identity(*core));
        EXPECT_EQ(e2e_status_snapshot(*core).state, "unknown");
    }
    auto kora = published_identity({"kora", generate_e2e_identity(1).value(), Bytes(16, 'k')});
    service->answer("POST /app/e2e/keys", [&](const HttpRequest&) {
        leave();
        return HttpAnswer{.status = 200, .body = to_json(PublishedKeys{{kora}})};
    });
    EXPECT_FALSE(fetch_peer_keys(*core, "kora"));
    EXPECT_THAT(core->store->kv_prefix("e2e."), IsEmpty());
    // The entry's removal was handed to core.run, so the keyring is looked at once the core is
    // gone.
    core.reset();
    EXPECT_EQ(keyring_entry(), "");
}

// Lets so many more writes through, be they to the store, the keyring or the service, and none after them:
// what is left is what a program leaves that is killed there.
class LastWrites final : public SecretStore {
public:
    // Opens the store's file a second time and needs its kv table to exist. The count lives in
    // that database, so triggers can lower it for the client's own writes. They fire per row:
    // deleting a row that is not there costs nothing.
    LastWrites(const Path& store, SecretStore& keyring)
        : database_(Database::open(store).value()), keyring_(keyring)
    {
        auto database = database_.lock();
        EXPECT_TRUE(database->run_script("CREATE TABLE writes (more); INSERT INTO writes VALUES (1000)"));
        for (auto write : {"INSERT", "DELETE"})
            EXPECT_TRUE(database->run(fmt::format("CREATE TRIGGER last_{0} BEFORE {0} ON kv BEGIN "
                                                  "SELECT RAISE(ABORT, 'killed') FROM writes WHERE more = 0; "
                                                  "UPDATE writes SET more = more - 1; END",
                                                  write)));
    }

    void allow(int writes) { EXPECT_TRUE(database_.lock()->run("UPDATE writes SET more = ?1", writes)); }
    // The update changes a row just while the count is above 0, so the number of changed rows
    // tells whether a write was left.
    bool take_one() { return database_.lock()->run("UPDATE writes SET more = more - 1 WHERE more > 0") == 1; }

    Result<std::optional<Secret>> read(std::string_view name) override { return keyring_.read(name); }
    Result<> write(std::string_view name, const Secret& secret) override
    {
        return take_one() ? keyring_.write(name, secret) : word("killed");
    }
    Result<> remove(std::string_view name) override
    {
        return take_one() ? keyring_.remove(name) : word("killed");
    }

private:
    Guarded<Database> database_;
    SecretStore& keyring_;
};

// Repeats a set-up or a reset with 0, 1, 2 and so on writes allowed, then restarts with plenty and
// checks the result.
TEST_F(OwnKeysTest, KilledAfterAnyWriteItHoldsThePublishedKeysAndAsksToSaveANewRecoveryKey)
{
    auto writes = std::make_shared<LastWrites>(core->data_folder / "pexlo.db", *pc.secrets);
    keyring = writes;
    for (bool resets : {false, true})
        for (bool refused : {false, true})
            for (int allowed = 0, finished = false; !finished; ++allowed) {
                SCOPED_TRACE(fmt::format("resets {}, refused {}, {} writes", resets, refused, allowed));
                // The wiping and the preparation below run on a large allowance, from the
                // constructor or the previous round; the small one is set right before the call
                // under test.
                ASSERT_TRUE(core->store->kv_delete_prefix("e2e."));
                ASSERT_TRUE(pc.secrets->remove("e2e-identity"));
                account.set({own_id});
                start();
                std::string saved_key;
                if (resets) {
                    set_up();
                    finish_recovery_offer_phone(Stay(*core));
                    saved_key = recovery_key_view(*core).value().key.reveal();
                }
                // The service's taking of the keys counts as a write too. With none left, or in a
                // refused round, it answers 409.
                service->answer("PUT /app/e2e/me", [&](const HttpRequest& request) {
                    return writes->take_one() && !refused ? take_publication(request)
                                                          : HttpAnswer{.status = 409};
                });
                writes->allow(allowed);
                resets ? (void)reset_e2e_keys(*core) : (void)set_up();
                // A write left over means the call was not cut short. If it needs n writes, the
                // round with n still leaves none, and the one with n + 1 is the last.
                finished = writes->take_one();
                // Keeps a call that goes on using up its allowance from looping for good.
                ASSERT_TRUE(finished || allowed < 20);

                start();
                writes->allow(1000);
                auto status = setup_e2e_keys(*core);
                ASSERT_EQ(status.state, "ready");
                EXPECT_TRUE(shown_key_opens_the_backup());
                // Either the person is asked to save the key, or the key shown is the one saved
                // before the reset.
                EXPECT_TRUE(status.recoveryPending || recovery_key_view(*core)->key.reveal() == saved_key);
                EXPECT_FALSE(core->store->kv_get("e2e.unconfirmed"));
            }
}

class PeersTest : public E2eTest {
protected:
    // Declared first because the initialisers of `me` and `kora` use it.
    FakeKeys people{*service};
    Identity me = people.give_to(*core, "sam"), kora = people.add("kora");

    // Gives these same records to later key requests, whatever names they ask for.
    void publish(std::vector<E2eIdentity> records)
    {
        service->answer("POST /app/e2e/keys", to_json(PublishedKeys{records}));
    }
};

TEST_F(PeersTest, ChangedKeysCountOnlyOnceTheyAreAccepted)
{
    ASSERT_TRUE(trust_peer(*core, "kora", Trust::Verified));
    auto before = peer_e2e_status(*core, "kora");
    EXPECT_TRUE(before.verified);

    // Puts the present keys among the recent answers, so the message below meets a remembered
    // answer that is already outdated.
    ASSERT_TRUE(fetch_peer_keys(*core, "kora"));
    auto renewed = people.add("kora");
    // Also where her earlier keys were asked for a moment ago.
    EXPECT_EQ(open_one_message(*core, "kora", {.body = direct_text(*renewed, *me, {.t = "hi"})}).locked,
              "changed");
    // The old safety number stays in place and the new one stands beside it until the person
    // accepts.
    auto changed = peer_e2e_status(*core, "kora");
    EXPECT_EQ(std::tuple(changed.state, changed.verified, changed.safetyNumber),
              std::tuple("changed", false, before.safetyNumber));
    EXPECT_EQ(trust_peer(*core, "kora", Trust::Verified), said("Accept the new keys first."));
    EXPECT_THAT(seal_and_send_message(*core, {"kora", "hi", "r1"}).error().message(),
                testing::StartsWith("kora's encryption keys have changed"));
    EXPECT_EQ(asked("POST /app/messages"), 0u);

    ASSERT_TRUE(trust_peer(*core, "kora", Trust::AcceptNew));
    auto accepted = peer_e2e_status(*core, "kora");
    EXPECT_EQ(std::tuple(accepted.state, accepted.verified, accepted.safetyNumber),
              std::tuple("ok", false, changed.newSafetyNumber));
    // Accepting new keys of the same account does not drop the earlier ones: messages sealed with
    // them still open.
    EXPECT_EQ(open_one_message(*core, "kora", {.body = direct_text(*kora, *me, {.t = "from before"})}).body,
              "from before");
}

TEST_F(PeersTest, AFriendsMessagesOpenWhileTheServiceGivesNoKeys)
{
    ASSERT_TRUE(require_friend_keys(*core, "kora"));
    core->e2e->held.lock()->peers.clear(); // as after a restart
    service->answer("POST /app/e2e/keys", "", 503);
    EXPECT_EQ(open_one_message(*core, "kora", {.body = direct_text(*kora, *me, {.t = "hi"})}).body, "hi");
    EXPECT_FALSE(Signers(*core, {"kora"}).of("kora")) << "for a call or a shared login they may be outdated";
}

// Three sets of keys are in play: the first is pinned, the second is shown by peer_e2e_status, the
// third replaces it unseen. Clicking twice checks that a refused acceptance does not itself count
// as having shown the third.
TEST_F(PeersTest, OnlyTheKeysThatWereShownAreAccepted)
{
    ASSERT_TRUE(require_friend_keys(*core, "kora"));
    people.add("kora");
    peer_e2e_status(*core, "kora");
    people.add("kora");
    for (int click = 0; click < 2; ++click)
        EXPECT_FALSE(trust_peer(*core, "kora", Trust::AcceptNew));
    EXPECT_EQ(peer_e2e_status(*core, "kora").state, "changed");
    EXPECT_TRUE(trust_peer(*core, "kora", Trust::AcceptNew));
}

TEST_F(PeersTest, WithholdingAVerifiedFriendsKeysLetsNoForgedSignalPass)
{
    ASSERT_TRUE(trust_peer(*core, "kora", Trust::Verified));
    // Has kora's name and user id but its own keys, so nothing but the signature tells the two
    // apart.
    OwnIdentity forger{"kora", generate_e2e_identity(1).value(), kora->user_id};
    auto offer_by = [&](const OwnIdentity& signer) {
        return sign_voice_signal(signer, accepted_keys(*me), "channel", "offer", "sdp");
    };
    // The service gives no record for kora, and her signals must still be checked against the keys
    // that were verified.
    publish({});
    Signers signers(*core, {"kora"});
    for (auto [text, passes] : {std::pair(offer_by(*kora), true), {offer_by(forger), false}, {"sdp", false}})
        EXPECT_EQ(open_voice_signal(me.get(), signers.of("kora"), "channel", "offer", text).has_value(),
                  passes)
            << text;
}

// Rows under "e2e.pin." and "e2e.name." outlast a session the service ends, so new keys show as
// "changed" instead of passing for her first. A sign-out by the person clears them.
TEST_F(PeersTest, ASessionThatTheServiceEndsLeavesTheAcceptedKeys)
{
    ASSERT_TRUE(trust_peer(*core, "kora", Trust::Verified));
    core->sign_out(SignOut::ByService);
    core->api->set_token(Secret("the next one"));
    people.give_to(*core, "sam");
    people.add("kora");
    EXPECT_EQ(peer_e2e_status(*core, "kora").state, "changed");
    core->sign_out(SignOut::ByPerson);
    EXPECT_THAT(core->store->kv_prefix("e2e."), IsEmpty());
}

TEST_F(PeersTest, ANameThatPassedToAnotherAccountIsAChangeAndInheritsNoKeys)
{
    ASSERT_TRUE(require_friend_keys(*core, "kora"));
    // Same name, other user id: unlike renewed keys of one account, acceptance here must leave the
    // heir's signing key alone in the list.
    OwnIdentity heir{"kora", generate_e2e_identity(1).value(), Bytes(16, 'h')};
    publish({published_identity(heir)});
    EXPECT_FALSE(require_friend_keys(*core, "kora"));
    ASSERT_TRUE(trust_peer(*core, "kora", Trust::AcceptNew));
    EXPECT_EQ(collect_record_keys(require_friend_keys(*core, "kora").value()),
              std::vector{heir.keys.published.sign});
}

TEST_F(PeersTest, DoubtfulAnswersPinNothing)
{
    auto good = published_identity(*kora), forged = good;
    forged.generation++;
    // The same record twice, a record whose generation was raised after signing, and a valid
    // record of somebody else. Each is treated as if the friend had no keys.
    for (auto records : {std::vector{good, good}, {forged}, {published_identity(*me)}}) {
        publish(records);
        EXPECT_THAT(require_friend_keys(*core, "kora").error().message(),
                    testing::StartsWith("This friend has not set up"));
    }
    EXPECT_THAT(core->store->kv_prefix("e2e."), IsEmpty());
}

TEST_F(PeersTest, AnswersServeForFiveMinutesAndForAsLongAsTheServiceIsAway)
{
    EXPECT_EQ(fetch_user_e2e_keys(*core, {"Kora", "kora"}, KeyLookup::Recent)->size(), 1u);
    EXPECT_EQ(service->await("POST /app/e2e/keys").http.body, R"({"usernames":["kora"]})");
    service->answer("POST /app/e2e/keys", "", 401);
    // At 299 seconds the remembered answer serves without a request. One second later, at 300, the
    // service is asked once, and its 401 leaves the old answer in use.
    for (auto [passed, requests] : {std::pair(299, 0u), {1, 1u}}) {
        clock->advance(Seconds(passed));
        EXPECT_TRUE(fetch_peer_keys(*core, "kora"));
        EXPECT_EQ(asked("POST /app/e2e/keys"), requests);
    }
    // Nothing is remembered for this name, so here the failed request does surface, as being
    // offline.
    EXPECT_EQ(require_friend_keys(*core, "yuki").error(), offline().error());
    EXPECT_TRUE(core->api->has_token());
}

}
}
