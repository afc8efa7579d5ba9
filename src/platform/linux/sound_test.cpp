/*
 * Runs a PulseAudio server of its own for each test and checks what the sound code reports and
 * captures from it. The fixture starts the server, points PULSE_SERVER at it and loads the
 * devices; the tests then load modules or change defaults with pactl while one Sound object is
 * asked again. Real pacat processes play and record, so that their process ids can be compared
 * with what the Sound object lists.
 */
#include "platform/sound.h"

#include <algorithm>
#include <csignal>
#include <ranges>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <sys/prctl.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/files.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

// Speakers that hum, a silent headset, and a microphone in a room that hums as well.
class SoundTest : public testing::Test {
protected:
    SoundTest()
    {
        auto socket = (folder_ / "native").string();
        server_ = fork();
        if (server_ == 0) {
            prctl(PR_SET_PDEATHSIG, SIGTERM); // else a test that crashes never ends: it holds its output
            setenv("HOME", folder_.path().c_str(), 1);
            setenv("XDG_RUNTIME_DIR", folder_.path().c_str(), 1);
            // With -n the server skips its default script, so only devices loaded below exist; an
            // idle time of -1 keeps it running while nobody is connected.
            execlp("pulseaudio", "pulseaudio", "-n", "--daemonize=no", "--exit-idle-time=-1", "--log-level=0",
                   "-L", ("module-native-protocol-unix auth-anonymous=1 socket=" + socket).c_str(), nullptr);
            _exit(127);
        }
        setenv("PULSE_SERVER", ("unix:" + socket).c_str(), 1);
        // Ends when the server answers or when the child has ended, as it does with 127 if
        // pulseaudio can't be started.
        while (pactl("info").empty() && waitpid(server_, nullptr, WNOHANG) == 0)
            usleep(10'000);
        // A null sink has no real output, but its monitor gives back what is played into it, here
        // a steady sine.
        for (std::string name : {"speakers", "room"}) {
            pactl("load-module module-null-sink norewinds=1 sink_name=" + name);
            pactl("load-module module-sine sink=" + name);
        }
        // A monitor would count as a speaker's own sound; remapped, the room's hum comes from a
        // source that is no sink's monitor.
        pactl("load-module module-remap-source master=room.monitor source_name=microphone");
        pactl("set-default-source microphone");
    }
    ~SoundTest() override
    {
        kill(server_, SIGTERM);
        waitpid(server_, nullptr, 0);
    }

    // What it answers; nothing when it fails.
    static std::string pactl(const std::string& command)
    {
        // For load-module the answer is the new module's index, which the tests keep for
        // unload-module.
        std::string answer(4096, '\0');
        auto* running = popen(("pactl " + command + " 2>/dev/null").c_str(), "r");
        answer.resize(std::fread(answer.data(), 1, answer.size(), running));
        return pclose(running) == 0 ? answer : "";
    }
    // A program that plays to a device, or records from it.
    static pid_t begin(const char* way, const char* device)
    {
        bool plays = way == std::string_view("--playback");
        auto program = fork();
        if (program == 0) {
            prctl(PR_SET_PDEATHSIG, SIGTERM);
            execlp("pacat", "pacat", "--raw", way, device, plays ? "/dev/zero" : "/dev/null", nullptr);
            _exit(127);
        }
        // The stream appears some time after the fork, and a test that asked earlier would miss
        // it. The quotes around the id keep 12 from matching 123.
        while (pactl(fmt::format(R"(list {} | grep 'process.id = "{}"')",
                                 plays ? "sink-inputs" : "source-outputs", program))
                   .empty())
            usleep(10'000);
        return program;
    }
    // Until it ends or something is heard.
    static bool hears_something(SoundCapture& capture)
    {
        std::string frames;
        while (capture.read(frames, Milliseconds(100)))
            if (frames.find_first_not_of('\0') != frames.npos)
                return true;
        // The read that ended the loop may have left frames, so these are looked at too.
        return frames.find_first_not_of('\0') != frames.npos;
    }

    // This is built before the constructor's body runs, thus before the server is up and
    // PULSE_SERVER is set.
    std::shared_ptr<Sound> sound = linux_sound(linux_processes({}, nullptr));

private:
    TemporaryFolder folder_;
    pid_t server_ = -1;
};

}

TEST_F(SoundTest, WithoutAMicrophoneTheSpeakersAreHeard)
{
    EXPECT_FALSE(sound->hears_speakers());
    pactl("unload-module module-remap-source");
    EXPECT_TRUE(sound->hears_speakers());
}

TEST_F(SoundTest, OnlyWhatComesOutOfAMicrophoneAndNoSpeakersIsLeftOut)
{
    struct Case {
        const char* what;
        std::vector<std::string> modules;
        bool heard;
    };
    // In each case the player plays into a and the call records from b, so the modules must make
    // both.
    const std::string null = "module-null-sink norewinds=1 sink_name=",
                      streamed = "module-remap-source source_name=b master=";
    for (const auto& [what, modules, heard] :
         {Case{"a voice changer", {null + "a", streamed + "a.monitor"}, false},
          Case{"one that is mixed with others",
               {null + "a", null + "c", "module-loopback source=a.monitor sink=c", streamed + "c.monitor"},
               false},
          Case{"a game that is streamed",
               {null + "a", streamed + "a.monitor", "module-loopback source=a.monitor sink=speakers"},
               true},
          Case{"a filter before the speakers",
               {"module-remap-sink sink_name=a master=speakers", streamed + "a.monitor"},
               true},
          Case{"speakers in another room, with an echo canceller",
               {null + "c",
                fmt::format("module-tunnel-sink sink_name=t sink=c server={}", getenv("PULSE_SERVER")),
                "module-echo-cancel aec_method=null source_name=b sink_name=a sink_master=t"},
               true},
          Case{"a microphone that is listened to",
               {null + "a", streamed + "a.monitor", "module-loopback source=b sink=speakers"},
               true}}) {
        SCOPED_TRACE(what);
        std::vector<std::string> loaded;
        // Later modules name devices that earlier ones made, so they are loaded in order and
        // unloaded in reverse.
        for (const auto& module : modules)
            loaded.push_back(pactl("load-module " + module));
        // The other two are a call's: what it records is not what it plays.
        auto player = begin("--playback", "--device=a");
        auto programs = {player, begin("--record", "--device=b"), begin("--playback", "--device=speakers")};
        // The flag is compared as a number: true wants the process listed exactly once, false not
        // at all.
        EXPECT_EQ(std::ranges::count(sound->playing_processes(), ProcessId(player)), heard);
        for (auto program : programs) {
            kill(program, SIGTERM);
            waitpid(program, nullptr, 0);
        }
        for (const auto& module : loaded | std::views::reverse)
            pactl("unload-module " + module);
    }
}

TEST_F(SoundTest, WhatThePcPlaysIsNeverTheMicrophone)
{
    auto plug = pactl("load-module module-null-sink norewinds=1 sink_name=headset");
    pactl("set-default-sink headset");
    auto headset = sound->capture_output();
    ASSERT_TRUE(headset);
    // The headset is silent, so a single byte other than 0 would show that the old capture had
    // gone on with the humming speakers.
    pactl("set-default-sink speakers");
    EXPECT_FALSE(hears_something(*headset)) << "it ends, for the speakers are chosen";
    EXPECT_TRUE(hears_something(*sound->capture_output()));

    pactl("set-default-sink headset");
    headset = sound->capture_output();
    // Taking away the device under a running capture leaves only humming ones to move it to.
    pactl("unload-module " + plug);
    EXPECT_FALSE(hears_something(*headset)) << "the server has moved it to the microphone";
}

}
