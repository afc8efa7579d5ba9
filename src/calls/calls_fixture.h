// A signed-in program that can be called, with speakers and a keyboard that the test holds.
#pragma once

#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "calls/calls.h"
#include "connection/connection.h"
#include "core/app_state.h"
#include "library/library.h"
#include "modules/modules.h"
#include "platform/fake/fake_global_keys.h"
#include "platform/fake/fake_platform.h"
#include "platform/fake/fake_sound.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"
#include "windows/toasts.h"
#include "windows/windows.h"

namespace pexlo {

class CallsTest : public testing::Test {
protected:
    CallsTest() { start(); }

    // Again: the next start of the program, with what the last one stored.
    void start()
    {
        core.reset();
        auto system = pc.platform();
        system.sound = sound;
        system.keys = keys;
        clock = std::make_shared<ManualClock>();
        core = std::make_unique<Core>(shell, system, clock, "1.2.3", pc.folders->data());
        core->app = std::make_shared<AppState>();
        service = make_fake_api(*core);
        make_windows(*core);
        shell.on_window_event = [this](WindowEvent& event) { core->windows->handle(event); };
        EXPECT_TRUE(make_store(*core));
        make_library(*core);
        make_modules(*core);
        core->connection = std::make_shared<Connection>(*core);
        make_calls(*core);
        begin_calls(*core);
    }

    // What was sent as this event since the last look, each with its window.
    std::vector<std::string> sent(std::string_view event)
    {
        std::vector<std::string> payloads;
        for (const auto& [name, payload, window] : shell.take_events())
            if (name == event)
                payloads.push_back(window.empty() ? payload : window + " " + payload);
        return payloads;
    }

    FakeShell shell;
    FakeSystem pc;
    std::shared_ptr<FakeSound> sound = std::make_shared<FakeSound>();
    std::shared_ptr<FakeGlobalKeys> keys = std::make_shared<FakeGlobalKeys>();
    std::shared_ptr<ManualClock> clock;
    std::shared_ptr<FakeHttp> service;
    std::unique_ptr<Core> core;
};

}
