// The clips of a program without windows, on a PC made of values but with the real ffmpeg. Time stands still
// until the test moves it.
#pragma once

#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "clips/clips.h"
#include "core/app_state.h"
#include "modules/modules.h"
#include "platform/fake/fake_children.h"
#include "platform/fake/fake_clipboard.h"
#include "platform/fake/fake_global_keys.h"
#include "platform/fake/fake_platform.h"
#include "platform/fake/fake_screens.h"
#include "platform/fake/fake_sound.h"
#include "platform/linux/services.h"
#include "shell/fake/fake_shell.h"
#include "windows/windows.h"

namespace pexlo {

// Base for tests of the clips. The fakes handed to the core are also members here, so a test can
// steer them and see what the program did with them.
class ClipsTest : public testing::Test {
protected:
    ClipsTest()
    {
        core.app = std::make_shared<AppState>();
        service = make_fake_api(core);
        make_windows(core);
        make_modules(core);
        // serve_clip gives out nothing unless this module is installed.
        EXPECT_TRUE(core.modules->keep("clips", {}, "{}"));
        // Built directly and not by make_clips, so the listeners for friends and for the
        // recorder's state are not attached.
        core.clips = std::make_shared<Clips>(core, core.module_data_folder("clips"));
    }

    Platform system() const
    {
        auto system = pc.platform();
        system.children = children;
        system.sound = sound;
        system.screens = screens;
        system.keys = keys;
        system.clipboard = std::make_shared<FakeClipboard>();
        return system;
    }

    Clips& clips() { return *core.clips; }

    // Empty for success, so one comparison checks both that a call failed and what it said.
    template <class T>
    static std::string sentence(const Result<T>& result)
    {
        return result ? "" : result.error().message();
    }

    static void set_time(const Path& file, std::int64_t unix_millis)
    {
        using namespace std::chrono;
        // The file clock may count from another epoch than the system clock, hence the conversion.
        std::filesystem::last_write_time(
            file, file_clock::from_sys(sys_time<Milliseconds>(Milliseconds(unix_millis))));
    }

    FakeShell shell;
    FakeSystem pc;
    std::shared_ptr<FakeChildren> children = std::make_shared<FakeChildren>(linux_children());
    std::shared_ptr<FakeSound> sound = std::make_shared<FakeSound>();
    std::shared_ptr<FakeScreens> screens = std::make_shared<FakeScreens>();
    std::shared_ptr<FakeGlobalKeys> keys = std::make_shared<FakeGlobalKeys>();
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    std::shared_ptr<FakeHttp> service;
    // Must stay last: members are initialised in order of declaration, and system() reads the
    // fakes above.
    Core core{shell, system(), clock, "1.2.3", pc.folders->data()};
};

}
