#include <csignal>

#include <sys/wait.h>

#include "base/kept_record.h"
#include "clips/clip_folder.h"
#include "clips/clips_fixture.h"
#include "clips/recorder/segments.h"
#include "clips/recorder/settings.h"

namespace pexlo {

namespace {

// The recording ffmpeg only waits; the test lays down its segments.
class RecorderTest : public ClipsTest {
protected:
    RecorderTest()
    {
        children->before_ffmpeg(
            R"(case "$*" in *x11grab*) exec cat;; *h264_qsv*|*libx264*) exit 0;; *h264_*) exit 1;; esac)");
        begin_clips(core);
        clock->await_sleepers(1);
    }

    void apply()
    {
        ASSERT_TRUE(recorder.change_settings(settings));
        clock->await_sleepers(1);
    }
    void pass(Milliseconds time = Milliseconds(500))
    {
        clock->advance(time);
        clock->await_sleepers(1);
    }
    void crash()
    {
        siginfo_t ended;
        kill(static_cast<pid_t>(children->last_started), SIGKILL);
        waitid(P_PID, children->last_started, &ended, WEXITED | WNOWAIT);
        pass();
    }
    // The last one ends now.
    void lay_segments(int count)
    {
        auto film = "testsrc=size=64x36:rate=10:duration=" + std::to_string(2 * count);
        ASSERT_TRUE(clips().encoder.run({"-f", "lavfi", "-i", film, "-c:v", "h264", "-bf", "0", "-g", "10",
                                         "-f", "segment", "-segment_time", "2", segment_pattern},
                                        {recorder.buffer_folder}));
        for (const auto& segment : list_segments(recorder.buffer_folder))
            set_time(recorder.buffer_folder / segment.name, clock->unix_millis() - 2000 * --count);
    }
    NewClip next_clip()
    {
        for (auto end = std::chrono::steady_clock::now() + Minutes(1); std::chrono::steady_clock::now() < end;
             std::this_thread::sleep_for(Milliseconds(5)))
            for (const auto& event : shell.take_events())
                if (event.name == "clips:new")
                    return *from_json<NewClip>(std::string_view(event.payload));
        ADD_FAILURE() << "no clip came";
        return {};
    }

    Recorder& recorder = clips().recorder;
    RecorderSettings settings{
        .enabled = true, .seconds = 10, .gameAudio = false, .discordAudio = false, .popup = false};
};

}

TEST_F(RecorderTest, SettingsAreKeptWithinBoundsAndTakeTheirKeys)
{
    keys->of_other_programs = {"Alt+F7"};
    settings = {.enabled = true,
                .when = RecordWhen::Game,
                .seconds = 5,
                .fps = 50,
                .height = 900,
                .monitor = 40,
                .clipKey = " ctrl+f9 ",
                .folder = "/clips/../films/"};
    apply();
    auto kept = load_record<RecorderSettings>(core.module_data_folder("clips") / "recorder/recorder.json");
    EXPECT_EQ(std::tie(kept.seconds, kept.fps, kept.height, kept.monitor, kept.clipKey),
              std::make_tuple(10u, 60u, 720u, 15u, "Ctrl+F9"));
    EXPECT_EQ(recorder.output_folder().string(), "/films");
    EXPECT_EQ(clips().triggers.key_errors().clip, std::nullopt);
    EXPECT_EQ(clips().triggers.key_errors().screenshot, "Another program already uses that key.");

    EXPECT_EQ(sentence(recorder.change_settings({.clipKey = "alt+f7"})),
              "The clip key and the screenshot key must be different.");
    EXPECT_EQ(recorder.settings(), kept);
    settings.enabled = false;
    apply();
    EXPECT_FALSE(keys->press("Ctrl+F9"));

    EXPECT_EQ(recorded_size({1366, 768}, {.height = 720}), (PixelSize{1280, 720}));
    EXPECT_EQ(recorded_size({1365, 767}, {.height = 1080}), (PixelSize{1364, 766}));
    EXPECT_EQ(recorded_kbps({2560, 1440}, {.quality = RecorderQuality::High}), 49'777);
}

TEST_F(RecorderTest, TheKeysComeAndGoWithTheAddOn)
{
    settings.when = RecordWhen::Game;
    apply();
    ASSERT_TRUE(core.modules->remove("clips"));
    EXPECT_FALSE(keys->press("Alt+F8"));
    ASSERT_TRUE(core.modules->keep("clips", {}, "{}"));
    EXPECT_TRUE(keys->press("Alt+F8"));
}

TEST_F(RecorderTest, BeginsAnewOnlyForWhatShapesTheRecording)
{
    settings.when = RecordWhen::Game;
    apply();
    EXPECT_FALSE(recorder.status().running);
    core.app->playing.set(NowPlaying{});
    pass();
    auto is_new = [&, last = children->last_started.load()]() mutable {
        return std::exchange(last, children->last_started) != children->last_started;
    };
    settings.seconds = 60;
    apply();
    EXPECT_FALSE(is_new());
    settings.fps = 30;
    apply();
    EXPECT_TRUE(is_new());
    screens->state.lock()->monitors[0].area.x = 100;
    pass();
    EXPECT_TRUE(is_new());

    core.app->playing.set(std::nullopt);
    pass();
    EXPECT_EQ(recorder.status(), Recorder::Status{});
    EXPECT_FALSE(entry_at(recorder.buffer_folder));
}

TEST_F(RecorderTest, AnEncoderThatDiesIsToldAndReplacedEverLater)
{
    apply();
    for (int pause : {10, 20}) {
        EXPECT_EQ(recorder.status().running->kind, EncoderKind::Qsv);
        crash();
        pass(Seconds(pause - 1));
        EXPECT_EQ(recorder.status(),
                  (Recorder::Status{
                      .error = "The recording stopped: exit code: 137 ffmpeg stopped unexpectedly."}));
        pass(Seconds(1));
        ASSERT_TRUE(recorder.status().running);
    }
    EXPECT_EQ(recorder.status(), (Recorder::Status{Recorder::Running{.kind = EncoderKind::Software}}));
}

TEST_F(RecorderTest, AMomentBecomesAClipWithItsMarker)
{
    apply();
    EXPECT_FALSE(clips().saver.mark_moment({.importance = 3})) << "nothing is recorded yet";
    auto session = clips().keep_moments();
    lay_segments(40);
    pass();
    EXPECT_EQ(list_segments(recorder.buffer_folder).size(), 38) << "76 seconds are kept";

    // It ended 3.7 s ago, and the last segment that is taken 1.2 s after that.
    Moment moment{"ace", "../Half: Life?", "50% \"Ace\"", clock->unix_millis() - 8700,
                  2,     Seconds(10),      Seconds(5)};
    EXPECT_FALSE(clips().saver.mark_moment(moment));
    moment.importance = 3;
    ASSERT_TRUE(clips().saver.mark_moment(moment));
    auto clip = next_clip();
    EXPECT_EQ(clip.seconds, 15);
    EXPECT_THAT(clip.name, testing::MatchesRegex(R"(50% Ace 2027-01-1[45] [-0-9]{8}\.mp4)"));
    auto listed = clips().library.list(recorder.output_folder(), {});
    ASSERT_EQ(listed.size(), 1);
    EXPECT_THAT(listed[0].game, testing::EndsWith("Half Life"));
    auto opened = clips().editor.open(clip.id);
    ASSERT_TRUE(opened);
    EXPECT_NEAR(opened->probe.duration, 15, 0.2);
    EXPECT_THAT(opened->markers, testing::ElementsAre(EditorMarker{8.8, moment.title}));
}

TEST_F(RecorderTest, FollowsOnlyMedalsNewClips)
{
    auto medal = pc.folders->videos() / "Medal/Clips/Drumlin";
    ASSERT_TRUE(replace_file(medal / "old.mp4", "1"));
    set_time(medal / "old.mp4", 1000);
    settings.medal = true;
    apply();
    lay_segments(2);
    pass(Seconds(4));
    ASSERT_TRUE(replace_file(medal / "new.mp4", "1"));
    pass(Seconds(4));
    EXPECT_NEAR(next_clip().seconds, 4, 0.2);
    EXPECT_EQ(sentence(clips().saver.save_screenshot()), "That was just done.");
    EXPECT_EQ(sound->played.copy().size(), 1);
}

}
