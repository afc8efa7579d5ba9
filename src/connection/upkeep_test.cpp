#include "connection/upkeep.h"

#include "connection/connection_fixture.h"
#include "vault/vault.h"

namespace pexlo {

namespace {

class FakeVault final : public Vault {
public:
    bool lock_if_idle() override { return idle.exchange(false); }
    std::uint64_t changes() const override { return saved; }
    bool exists() const override { return true; }
    bool copied_to_phone() const override { return copied; }
    Result<std::string> sealed_phone_copy() override { return "copy " + std::to_string(saved); }

    std::atomic<bool> idle = false, copied = true;
    std::atomic<std::uint64_t> saved = 1;
};

class UpkeepTest : public ConnectionTest {
protected:
    UpkeepTest()
    {
        core->vault = vault;
        core->app->check_for_update = [this] { ++update_checks; };
        service->answer(
            "GET /profile",
            R"({"username":"sam","displayName":"Sam","avatarUrl":null,"rated":1,"library":2,"followers":3})");
        begin_upkeep(*core);
        // Four jobs sleep at any time: the one that reads the profile waits for the launchers afterwards.
        pass(Seconds(8), 4);
        clock->await_sleepers(4);
    }

    std::shared_ptr<FakeVault> vault = std::make_shared<FakeVault>();
    std::atomic<int> update_checks = 0;
};

}

TEST_F(UpkeepTest, RefreshesTheProfileOnceAndLooksForUpdates)
{
    EXPECT_EQ(core->app->profile.copy()->displayName, "Sam");
    EXPECT_EQ(update_checks, 0);
    pass(Seconds(12), 4);
    clock->await_sleepers(4);
    EXPECT_EQ(update_checks, 1);
    pass(Minutes(20), 4);
    clock->await_sleepers(4);
    EXPECT_EQ(update_checks, 2);
    EXPECT_EQ(service->take_all().size(), 1u);
}

TEST_F(UpkeepTest, TellsThePageThatAnIdleVaultWasLocked)
{
    vault->idle = true;
    pass(Seconds(10), 4);
    clock->await_sleepers(4);
    EXPECT_EQ(shell.count("vault:locked"), 1u);
}

TEST_F(UpkeepTest, KeepsThePhonesCopyOfTheVaultInLine)
{
    service->take_all(); // nothing of the vault: the copy of an earlier run counts as current
    vault->saved = 2;
    vault->saved = 3;
    service->answer("PUT /app/vault/copy", "", 503);
    pass(Seconds(3), 4);
    EXPECT_EQ(service->await("PUT /app/vault/copy").http.body, "copy 3");
    pass(Seconds(29), 4);
    clock->await_sleepers(4);
    EXPECT_TRUE(service->take_all().empty());
    service->answer("PUT /app/vault/copy", "", 204);
    pass(Seconds(1), 4);
    pass(Seconds(3), 4);
    EXPECT_EQ(service->await("PUT /app/vault/copy").http.body, "copy 3");

    vault->copied = false;
    vault->saved = 4;
    service->answer("DELETE /app/vault/copy", "", 204);
    pass(Seconds(3), 4);
    service->await("DELETE /app/vault/copy");
    vault->saved = 5;
    pass(Seconds(3), 4);
    clock->await_sleepers(4);
    EXPECT_TRUE(service->take_all().empty());
}

}
