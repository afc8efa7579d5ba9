// A program with the vault's add-on and a vault whose password is quickly tried. Time stands still.
#pragma once

#include <gmock/gmock.h>

#include "core/app_state.h"
#include "core/commands.h"
#include "modules/modules.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"
#include "vault/vault.h"
#include "windows/windows.h"

namespace pexlo {

inline constexpr KdfCosts cheap_costs{8, 1, 1};
inline const Secret master_password = Secret::copy_of("correct horse");

// "ok", or the failure as the page gets it.
template <class T>
std::string outcome(const Result<T>& result)
{
    return result ? "ok" : result.error().text();
}

class VaultFixture {
protected:
    // `complete` adds what the test needs of the system.
    explicit VaultFixture(const std::function<void(Platform&)>& complete = [](Platform&) {})
        : core(shell, platform(complete), clock, "1.2.3", pc.folders->data())
    {
        core.app = std::make_shared<AppState>();
        make_windows(core);
        shell.on_window_event = [this](WindowEvent& event) { core.windows->handle(event); };
        EXPECT_TRUE(replace_file(core.data_folder / "modules/installed.json",
                                 R"({"vault":{"version":"1","name":"Vault","icon":"","installedAt":""}})"));
        make_modules(core);
        make_vault(core);
        core.vault = vault = std::make_shared<Vault>(core.vault->file(), clock, cheap_costs);
        EXPECT_TRUE(vault->create(master_password));
    }

    // Gives its id.
    std::string save(const json& entry)
    {
        auto id = vault->save_entry(*from_json<EntryInput>(entry));
        EXPECT_EQ(outcome(id), "ok");
        return id.value_or("");
    }

    FakeShell shell;
    FakeSystem pc;
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    Core core;
    std::shared_ptr<Vault> vault;

private:
    Platform platform(const std::function<void(Platform&)>& complete)
    {
        auto system = pc.platform();
        complete(system);
        return system;
    }
};

}
