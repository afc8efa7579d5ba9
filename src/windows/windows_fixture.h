// A program with windows and notes and nothing else. Time stands still until the test moves it.
#pragma once

#include <gmock/gmock.h>

#include "core/app_state.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"
#include "windows/toasts.h"
#include "windows/windows.h"

namespace pexlo {

class WindowsTest : public testing::Test {
protected:
    WindowsTest()
    {
        core.app = std::make_shared<AppState>();
        make_windows(core);
        shell.on_window_event = [this](WindowEvent& event) { core.windows->handle(event); };
        std::filesystem::create_directories(core.data_folder);
    }

    FakeShell shell;
    FakeSystem pc;
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    Core core{shell, pc.platform(), clock, "1.2.3", pc.folders->data()};
};

}
