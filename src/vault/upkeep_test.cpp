/*
 * Runs the two loops that begin_vault starts, one locking an idle vault and one copying it for the
 * phone, against a clock that the tests move by hand. Each test changes the vault or the account,
 * lets time pass, and then looks at the events the page got or the requests that reached the fake
 * service. Time may move only while both loops are asleep, which pass sees to.
 */
#include "e2e/fake/fake_keys.h"
#include "e2e/state.h"
#include "store/store.h"
#include "vault/vault_fixture.h"

namespace pexlo {

namespace {

class UpkeepTest : public VaultFixture, public testing::Test {
protected:
    UpkeepTest()
    {
        EXPECT_TRUE(make_store(core));
        me = keys.give_to(core, "sam");
        begin_vault(core);
        clock->await_sleepers(2);
    }

    // Waiting again after the advance lets the loops finish what the new time made them do, so
    // that a test sees the result.
    void pass(Milliseconds time)
    {
        clock->await_sleepers(2); // a change has woken them
        clock->advance(time);
        clock->await_sleepers(2);
    }

    // As the phone does it.
    Bytes open_copy(std::string_view copy)
    {
        // The length is given because the header contains zero bytes. Its last two, 0x0144, equal
        // the 324 bytes of the block that follows, so the file stream begins at 8 + 324 = 332.
        EXPECT_EQ(copy.substr(0, 8), std::string_view("PVC1\0\0\x01\x44", 8));
        auto block = open_direct_message(*me, me->keys.published.sign, copy.substr(8, 324)).value();
        auto fields = block.reveal();
        // 19 characters of label, 8 bytes of time, 32 of key and 7 more for the stream make 66.
        EXPECT_TRUE(fields.starts_with("pexlo-vault-copy-v1") && fields.size() == 66);
        EXPECT_EQ(std::stoll(hex_lower(fields.substr(19, 8)), nullptr, 16), clock->unix_millis());
        return open_file_stream({Secret::copy_of(fields.substr(27, 32)), Bytes(fields.substr(59))},
                                copy.substr(332))
            .value();
    }

    // Declared before the keys, which are built from it.
    std::shared_ptr<FakeHttp> service = make_fake_api(core);
    FakeKeys keys{*service};
    Identity me;
};

}

TEST_F(UpkeepTest, TellsThePageThatAnIdleVaultWasLocked)
{
    // Ten seconds short of the limit the loop wakes, finds the vault still in use and looks again
    // ten seconds later.
    pass(Minutes(5) - Seconds(10));
    EXPECT_EQ(shell.count("vault:locked"), 0u);
    pass(Seconds(10));
    EXPECT_EQ(shell.count("vault:locked"), 1u);
}

TEST_F(UpkeepTest, LocksAVaultThatWasOnlyCreated)
{
    // With the vault locked the loop sleeps for up to 24 hours, so it depends on create to ring it
    // through note_change.
    ASSERT_TRUE(std::filesystem::remove(vault->file()));
    vault->lock();
    pass(Minutes(5));
    ASSERT_TRUE(vault->create(Secret("correct horse battery")));
    pass(Minutes(5));
    EXPECT_FALSE(vault->status().unlocked);
}

TEST_F(UpkeepTest, LocksTheVaultWhenItsAddOnIsRemovedOrTheAccountSignedOutButNotWhenItIsUpdated)
{
    core.sign_out(SignOut::ByPerson);
    EXPECT_FALSE(vault->status().unlocked);
    EXPECT_EQ(shell.count("vault:locked"), 1u);
    ASSERT_TRUE(vault->unlock(master_password));
    // Keeping a newer version reports a change too, but the add-on is still installed then, so the
    // vault stays open.
    ASSERT_TRUE(core.modules->keep("vault", {.version = "2"}, "{}"));
    EXPECT_TRUE(vault->status().unlocked);
    ASSERT_TRUE(core.modules->remove("vault"));
    EXPECT_FALSE(vault->status().unlocked);
}

TEST_F(UpkeepTest, KeepsThePhonesCopyOfTheVaultInLine)
{
    pass(Seconds(3));
    EXPECT_TRUE(service->take_all().empty()); // the copy of an earlier run counts as current
    ASSERT_TRUE(vault->set_phone_copy(true));
    save({{"title", "Mail"}});
    // The copy is made from the sealed file, so it needs no open vault.
    vault->lock();
    service->answer("PUT /app/vault/copy", "", 503);
    pass(Seconds(3));
    EXPECT_EQ(open_copy(service->await("PUT /app/vault/copy").http.body), read_file(vault->file()));
    // After a failure the loop rests 30 seconds and then waits the usual 3 for further changes, so
    // the next attempt comes after 29 + 1 + 3.
    pass(Seconds(29));
    EXPECT_TRUE(service->take_all().empty());
    service->answer("PUT /app/vault/copy", "", 204);
    pass(Seconds(1));
    pass(Seconds(3));
    EXPECT_EQ(open_copy(service->await("PUT /app/vault/copy").http.body), read_file(vault->file()));

    // The vault itself has not changed here; the count of replaced keys alone makes the copy out
    // of date.
    me = keys.give_to(core, "sam");
    core.e2e->keys_replaced.emit();
    pass(Seconds(3));
    EXPECT_EQ(open_copy(service->await("PUT /app/vault/copy").http.body), read_file(vault->file()));

    // This failure leaves a save that the service does not have, which would be sent after the
    // rest if signing out did not hold it back.
    service->answer("PUT /app/vault/copy", "", 503);
    ASSERT_TRUE(vault->unlock(master_password));
    save({{"title", "Shop"}});
    pass(Seconds(3));
    service->await("PUT /app/vault/copy");
    core.sign_out(SignOut::ByPerson);
    core.api->set_token(Secret::copy_of("another's"));
    me = keys.give_to(core, "kora");
    core.signed_in.emit();
    core.e2e->keys_replaced.emit();
    pass(Seconds(30));
    pass(Seconds(3));
    EXPECT_TRUE(service->take_all().empty()); // it is not the next account's

    // Unlocking raises the count of changes past the one noted at signing out, so the loop acts
    // again.
    ASSERT_TRUE(vault->unlock(master_password) && vault->set_phone_copy(false));
    service->answer("DELETE /app/vault/copy", "", 204);
    pass(Seconds(3));
    service->await("DELETE /app/vault/copy");
    // Once the deletion has succeeded there is no copy left to remove, so a later save sends
    // nothing.
    save({{"title", "Bank"}});
    pass(Seconds(3));
    EXPECT_TRUE(service->take_all().empty());
}

}
