#include "vault/upkeep.h"

#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"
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

class UpkeepTest : public testing::Test {
protected:
    UpkeepTest()
    {
        core.vault = vault;
        begin_vault_upkeep(core);
        clock->await_sleepers(2);
    }

    void pass(Milliseconds time)
    {
        clock->await_sleepers(2);
        clock->advance(time);
    }

    FakeShell shell;
    FakeSystem pc;
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    Core core{shell, pc.platform(), clock, "1.2.3", pc.folders->data()};
    std::shared_ptr<FakeHttp> service = make_fake_api(core);
    std::shared_ptr<FakeVault> vault = std::make_shared<FakeVault>();
};

}

TEST_F(UpkeepTest, TellsThePageThatAnIdleVaultWasLocked)
{
    vault->idle = true;
    pass(Seconds(10));
    clock->await_sleepers(2);
    EXPECT_EQ(shell.count("vault:locked"), 1u);
}

TEST_F(UpkeepTest, KeepsThePhonesCopyOfTheVaultInLine)
{
    service->take_all(); // nothing of the vault: the copy of an earlier run counts as current
    vault->saved = 2;
    vault->saved = 3;
    service->answer("PUT /app/vault/copy", "", 503);
    pass(Seconds(3));
    EXPECT_EQ(service->await("PUT /app/vault/copy").http.body, "copy 3");
    pass(Seconds(29));
    clock->await_sleepers(2);
    EXPECT_TRUE(service->take_all().empty());
    service->answer("PUT /app/vault/copy", "", 204);
    pass(Seconds(1));
    pass(Seconds(3));
    EXPECT_EQ(service->await("PUT /app/vault/copy").http.body, "copy 3");

    vault->copied = false;
    vault->saved = 4;
    service->answer("DELETE /app/vault/copy", "", 204);
    pass(Seconds(3));
    service->await("DELETE /app/vault/copy");
    vault->saved = 5;
    pass(Seconds(3));
    clock->await_sleepers(2);
    EXPECT_TRUE(service->take_all().empty());
}

}
