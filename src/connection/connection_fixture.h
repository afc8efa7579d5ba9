// The connection of a program without windows, on a PC made of values, with a service that answers what a
// test lays down. Time stands still until the test moves it.
#pragma once

#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "connection/connection.h"
#include "core/app_state.h"
#include "e2e/e2e.h"
#include "library/library.h"
#include "modules/modules.h"
#include "platform/fake/fake_platform.h"
#include "platform/linux/services.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"
#include "windows/toasts.h"
#include "windows/windows.h"

namespace pexlo {

class ConnectionTest : public testing::Test {
protected:
    explicit ConnectionTest(std::shared_ptr<SecretStore> secrets = nullptr)
    {
        auto system = pc.platform();
        if (secrets)
            system.secrets = std::move(secrets);
        system.sockets = linux_local_sockets(pc.folders->runtime());
        core = std::make_unique<Core>(shell, system, clock, "1.2.3", pc.folders->data());
        core->app = std::make_shared<AppState>();
        service = make_fake_api(*core);
        make_windows(*core);
        EXPECT_TRUE(make_store(*core));
        make_library(*core);
        make_modules(*core);
        make_e2e(*core);
        core->connection = std::make_shared<Connection>(*core);
    }

    // Moves the clock once so many threads sleep on it.
    void pass(Milliseconds time, int sleepers = 1)
    {
        clock->await_sleepers(sleepers);
        clock->advance(time);
    }
    void install(const std::string& module, bool staff = false)
    {
        ASSERT_TRUE(core->modules->keep(module, {.version = "1.0.0", .staff = staff}, "{}"));
    }
    // What the pages were told under this name since events were last taken.
    std::vector<json> told(std::string_view name)
    {
        std::vector<json> payloads;
        for (const auto& event : shell.take_events())
            if (event.name == name)
                payloads.push_back(read_json(event.payload));
        return payloads;
    }
    // The text of the note that was shown since the last call; "-" for none.
    std::string note()
    {
        return core->toasts->message.exchange(std::nullopt).value_or(MessageToast{.text = "-"}).text;
    }
    // Ends the program: everything that was begun has run to its end afterwards.
    void end() { core.reset(); }

    FakeShell shell;
    FakeSystem pc;
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    std::unique_ptr<Core> core;
    std::shared_ptr<FakeHttp> service;
};

}
