// The connection of a program without windows, on a PC made of values, with a service that answers what a
// test lays down. Time stands still until the test moves it.
#pragma once

#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "connection/connection.h"
#include "core/app_state.h"
#include "e2e/e2e.h"
#include "library/library.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"
#include "windows/windows.h"

namespace pexlo {

class ConnectionTest : public testing::Test {
protected:
    explicit ConnectionTest(std::shared_ptr<SecretStore> secrets = nullptr)
    {
        auto system = pc.platform();
        if (secrets)
            system.secrets = std::move(secrets);
        core = std::make_unique<Core>(shell, system, clock, "1.2.3", pc.folders->data());
        core->app = std::make_shared<AppState>();
        service = make_fake_api(*core);
        make_windows(*core);
        EXPECT_TRUE(make_store(*core));
        make_library(*core);
        make_e2e(*core);
        core->connection = std::make_shared<Connection>(*core);
    }

    // Moves the clock once so many threads sleep on it.
    void pass(Milliseconds time, int sleepers = 1)
    {
        clock->await_sleepers(sleepers);
        clock->advance(time);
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
