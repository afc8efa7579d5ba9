/*
 * Drives the recorder through a clock that moves only when a test moves it, with a shell script
 * standing in front of ffmpeg. A test changes the settings or advances the clock, then waits until
 * the expected number of threads sleep on that clock again; by then the recorder has finished its
 * pass and its status can be read. Clips are made on other threads, so tests wait for their events
 * in real time. Several tests hold an ffmpeg back with a file that it waits for, to fix the order
 * in which things happen.
 */
#include <csignal>
#include <future>

#include <sys/wait.h>

#include "base/kept_record.h"
#include "base/no_further_threads.h"
#include "clips/clip_folder.h"
#include "clips/clips_fixture.h"
#include "clips/recorder/film.h"
#include "clips/recorder/recording.h"
#include "clips/recorder/settings.h"
#include "windows/toasts.h"

namespace pexlo {

namespace {

// The recording ffmpeg only waits; the test lays down its pieces.
class RecorderTest : public ClipsTest {
protected:
    RecorderTest()
    {
        // The order of the patterns matters. The screen recording comes first, as its arguments
        // name an encoder too and it would otherwise exit at once. Then two encoders succeed when
        // tried and the other h264_ ones fail. The "h264" that film() asks for has no underscore,
        // so it matches none of these and really runs.
        children->before_ffmpeg(
            R"(case "$*" in *x11grab*) exec cat;; *h264_qsv*|*libx264*) exit 0;; *h264_*) exit 1;; esac)");
        begin_clips(core);
        clock->await_sleepers(1);
    }

    void apply(int sleepers = 1)
    {
        ASSERT_TRUE(recorder.change_settings(settings));
        clock->await_sleepers(sleepers);
    }
    // Half a second is the recorder's own pause, so by default this makes it look once more.
    void pass(Milliseconds time = Milliseconds(500), int sleepers = 1)
    {
        clock->advance(time);
        clock->await_sleepers(sleepers);
    }
    void crash()
    {
        siginfo_t ended;
        kill(static_cast<pid_t>(children->last_started), SIGKILL);
        // Waits until the process is dead, so that the next pass is sure to notice. WNOWAIT leaves
        // its exit status for the program to collect.
        waitid(P_PID, children->last_started, &ended, WEXITED | WNOWAIT);
        pass();
    }
    // The first seconds of a new recording, and those that are yet to come.
    void film(Seconds length, Seconds ahead = {})
    {
        // All pieces are written at once, then the clock follows in steps of two seconds up to
        // length; what is ahead stays in the future. Ten pictures a second with a key picture
        // every ten let ffmpeg cut at exactly two seconds. The folder must be the only one in
        // films.
        auto scenery = "testsrc=size=64x36:rate=10:duration=" + std::to_string((length + ahead).count());
        auto folder = films / folder_entries(films).front().name;
        ASSERT_TRUE(clips().encoder.run({"-f", "lavfi", "-i", scenery, "-c:v", "h264", "-bf", "0", "-g", "10",
                                         "-f", "segment", "-segment_time", "2", Film::piece_names},
                                        {folder}));
        for (; length > Seconds(0); length -= Seconds(2))
            pass(Seconds(2));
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
    const Path films = core.module_data_folder("clips") / "recorder/buffer";
    RecorderSettings settings{
        .enabled = true, .seconds = 10, .gameAudio = false, .discordAudio = false, .popup = false};
};

}

TEST_F(RecorderTest, SettingsAreKeptWithinBoundsAndTakeTheirKeys)
{
    keys->of_other_programs = {"Alt+F7"};
    // Each number is outside what is allowed or between two choices: 5 seconds become 10, 50
    // pictures 60, a height of 900 becomes 720 and monitor 40 becomes 15. They are read back from
    // the file, which shows that the corrected values were saved.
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
    keys->of_other_programs.clear();
    EXPECT_EQ(clips().triggers.key_errors().screenshot, std::nullopt);

    // Differs from the screenshot key in its letter case alone. A refused change must leave the
    // settings as they were.
    EXPECT_EQ(sentence(recorder.change_settings({.clipKey = "alt+f7"})),
              "The clip key and the screenshot key must be different.");
    EXPECT_EQ(recorder.settings(), kept);
    settings.enabled = false;
    apply();
    EXPECT_FALSE(keys->press("Ctrl+F9"));

    // At a height of 720 the width would be 1280.6, and it is brought down to an even 1280. The
    // smaller screen below is not enlarged to 1080, just made even.
    EXPECT_EQ(recorded_size({1366, 768}, {.height = 720}), (PixelSize{1280, 720}));
    EXPECT_EQ(recorded_size({1365, 767}, {.height = 1080}), (PixelSize{1364, 766}));
    EXPECT_EQ(recorded_kbps({2560, 1440}, {.quality = RecorderQuality::High}), 49'777);
}

TEST_F(RecorderTest, TheChosenMonitorStaysWhicheverIsTheMainOne)
{
    const ScreenMonitor desk{1, "DP-1", {0, 0, {640, 360}}}, tv{2, "HDMI-1", {640, 0, {640, 360}}};
    settings.enabled = false;
    auto plug = [&](std::vector<ScreenMonitor> monitors) {
        monitors.front().primary = true;
        screens->state.lock()->monitors = monitors;
    };
    auto recorded = [&] {
        return recorded_monitor(*screens, recorder.settings())->x == tv.area.x ? tv.name : desk.name;
    };
    auto page_asks = [&] { settings.monitor = recorder.settings_by_now().monitor; };
    auto page_changes_another_setting = [&] {
        settings.sound = !settings.sound;
        apply();
    };
    plug({desk, tv});
    settings.monitor = 1;
    apply();
    plug({tv, desk});
    EXPECT_EQ(recorded(), tv.name);
    // The page still sends 1, though that is now the desk. As the number equals the one kept, the
    // name HDMI-1 stays and decides.
    page_changes_another_setting(); // as it knew them before
    EXPECT_EQ(recorded(), tv.name);
    page_asks();
    page_changes_another_setting();
    plug({desk});
    EXPECT_EQ(recorded(), desk.name);
    // With the TV unplugged the page is given 1, one past the only monitor. Sending that back must
    // not lose the name.
    page_asks();
    page_changes_another_setting();
    plug({desk, tv});
    EXPECT_EQ(recorded(), tv.name);
    page_asks();

    // The first monitor is the primary one here, so no name is kept and the number 0 goes on to
    // mean whichever comes first.
    settings.monitor = 0;
    apply();
    plug({tv, desk});
    EXPECT_EQ(recorded(), tv.name) << "the main one";
}

TEST_F(RecorderTest, TheKeysComeAndGoWithTheAccountAndTheAddOn)
{
    // With no game playing nothing is recorded, yet the keys must be there.
    settings.when = RecordWhen::Game;
    apply();
    core.api->set_token({});
    pass();
    EXPECT_FALSE(keys->press("Alt+F8"));
    core.api->set_token(Secret("new"));
    pass();
    EXPECT_TRUE(keys->press("Alt+F8"));
    // No pass follows, so the keys have to go with the add-on itself, not with the recorder's next
    // look.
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
    // Remembers the process it saw last, so it is true once for each new start and can be asked
    // again after every step.
    auto is_new = [&, last = children->last_started.load()]() mutable {
        return std::exchange(last, children->last_started) != children->last_started;
    };
    // The length changes how much is kept, not what ffmpeg does, so the process goes on.
    settings.seconds = 60;
    apply();
    EXPECT_FALSE(is_new());
    settings.fps = 30;
    apply();
    EXPECT_TRUE(is_new());
    screens->state.lock()->monitors[0].area.x = 100;
    pass();
    EXPECT_TRUE(is_new());
    // More than the 200 milliseconds allowed. The first look merely notes it, and the second in a
    // row replaces the recording.
    clock->set_by(Milliseconds(-250));
    pass();
    EXPECT_FALSE(is_new()) << "it may have looked so because the PC is busy";
    pass();
    EXPECT_TRUE(is_new());
    pass(Hours(8));
    EXPECT_TRUE(is_new()) << "the PC has slept";

    core.app->playing.set(std::nullopt);
    pass();
    // Ending because the game ended is no failure, so no error is left behind.
    EXPECT_EQ(recorder.status(), Recorder::Status{});
    EXPECT_TRUE(folder_entries(films).empty());
}

TEST_F(RecorderTest, AnEncoderThatDiesIsToldAndReplacedEverLater)
{
    apply();
    // These are the pauses after the first and second failure; one second before their end the
    // error must still stand. The second failure also makes the recorder give up this encoder, so
    // the last start uses the software one. Exit code 137 is 128 plus the number of SIGKILL.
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

TEST_F(RecorderTest, IsTriedAgainWhereTheSystemGaveNoThread)
{
    apply();
    crash();
    {
        NoFurtherThreads shortage;
        // The pause after the crash is over, but this start fails as well. It counts as the second
        // failure, hence the 20 seconds below.
        pass(Seconds(10));
        EXPECT_EQ(recorder.status().error, "ffmpeg could not be started.");
    }
    pass(Seconds(20));
    EXPECT_TRUE(recorder.status().running);
}

TEST_F(RecorderTest, AClipOutlivesItsRecording)
{
    TemporaryFolder gate;
    // Joining the pieces reports by one file that it has begun and then waits for the other, so
    // the recording can be replaced in the middle of it.
    children->before_ffmpeg("case \"$*\" in *x11grab*) exec cat;; *concat:*) touch " +
                            (gate / "joining").string() + "; until [ -e " + (gate / "open").string() +
                            " ]; do sleep 0.01; done;; esac");
    settings.popup = true;
    apply();
    film(Seconds(14));
    // The clock runs on without new pieces: these are the 5 seconds that the note speaks of.
    pass(Seconds(5));
    auto clip = std::async(std::launch::async, [&] { return clips().saver.save_clip(); });
    clock->await_sleepers(3); // it waits for the key's picture, which does not come; the note is watched, too
    clock->advance(Seconds(4));
    while (!entry_at(gate / "joining"))
        std::this_thread::sleep_for(Milliseconds(5));
    // The rate shapes the recording, so a new one starts while the clip still reads the old one's
    // pieces.
    settings.fps = 30;
    apply(2);
    ASSERT_TRUE(replace_file(gate / "open", ""));
    auto saved = clip.get();
    ASSERT_TRUE(saved) << sentence(saved);
    EXPECT_EQ(saved->seconds, 10);
    EXPECT_EQ(clips().saver.toast.copy()->detail, "The PC was too busy to record the last 5 s.");
    EXPECT_EQ(folder_entries(films).size(), 1) << "the old film is gone";
}

TEST_F(RecorderTest, TheNextClipDoesNotWaitForThePictureOfTheLast)
{
    TemporaryFolder gate;
    // Holds back the ffmpeg that makes a picture, until both clips have been announced.
    children->before_ffmpeg("case \"$*\" in *x11grab*) exec cat;; *mjpeg*) until [ -e " +
                            (gate / "open").string() + " ]; do sleep 0.01; done;; esac");
    settings.popup = true;
    apply();
    film(Seconds(14), Seconds(8));
    auto save = [&] { return clips().saver.save_clip(); };
    auto first = std::async(std::launch::async, save);
    next_clip();
    clock->advance(Seconds(2));
    auto second = std::async(std::launch::async, save);
    next_clip();
    ASSERT_TRUE(replace_file(gate / "open", ""));
    EXPECT_TRUE(first.get());
    EXPECT_TRUE(second.get());
}

TEST_F(RecorderTest, AClipIsWholeWhereTheEncoderLags)
{
    apply();
    film(Seconds(14));
    // The film now ends 20 seconds ago, but has been more than 10 behind for just 8, so the
    // recording is not replaced yet. Counted from the clock, the 26 seconds kept would leave 6 of
    // the 14 filmed; counted from the film's end, all remain.
    for (int i = 0; i < 10; ++i)
        pass(Seconds(2));
    auto clip = std::async(std::launch::async, [&] { return clips().saver.save_clip(); });
    clock->await_sleepers(2); // it waits for the key's picture, which does not come
    clock->advance(Seconds(4));
    auto saved = clip.get();
    ASSERT_TRUE(saved) << sentence(saved);
    EXPECT_EQ(saved->seconds, 10);
}

TEST_F(RecorderTest, BeginsAnewWhereTheEncoderStaysBehind)
{
    apply();
    film(Seconds(4));
    auto first = children->last_started.load();
    // The film is now 12 seconds behind, which starts the count. Ten seconds later the limit is
    // reached but not passed, and the half second after that passes it.
    pass(Seconds(12));
    pass(Seconds(10));
    EXPECT_EQ(children->last_started, first) << "it may still catch up";
    pass();
    EXPECT_NE(children->last_started, first);
}

TEST_F(RecorderTest, AMomentBecomesAClipWithItsMarker)
{
    apply();
    EXPECT_FALSE(clips().moments.mark({.at = INT64_MAX, .importance = 3})) << "nothing is recorded yet";
    auto session = recorder.keep_a_minute();
    film(Seconds(80));
    EXPECT_EQ(recorder.film()->all().pieces.size(), 38) << "76 seconds are kept";

    // Its end lies 3.7 seconds in the past, so the clip is made without moving the clock.
    // Importance 2 is one too low and is refused first.
    Moment moment{"ace", "../Half: Life?", "50% \"Ace\"", clock->unix_millis() - 8700,
                  2,     Seconds(10),      Seconds(5)};
    EXPECT_FALSE(clips().moments.mark(moment));
    moment.importance = 3;
    ASSERT_TRUE(clips().moments.mark(moment));
    auto clip = next_clip();
    EXPECT_EQ(clip.seconds, 15);
    // The file's name and folder lose the characters that don't belong in a path, while the marker
    // keeps the title as it was given.
    EXPECT_THAT(clip.name, testing::MatchesRegex(R"(50% Ace 2027-01-1[45] [-0-9]{8}\.mp4)"));
    auto listed = clips().library.list(recorder.output_folder(), {});
    ASSERT_EQ(listed.size(), 1);
    EXPECT_THAT(listed[0].game, testing::EndsWith("Half Life"));
    auto opened = clips().editor.open(clip.id);
    ASSERT_TRUE(opened);
    EXPECT_NEAR(opened->probe.duration, 15, 0.2);
    EXPECT_THAT(opened->markers, testing::ElementsAre(EditorMarker{10, moment.title}));
}

TEST_F(RecorderTest, AMomentKeepsWhatItNeedsWhenItsGameHasEnded)
{
    settings.when = RecordWhen::Game;
    core.app->playing.set(NowPlaying{});
    apply();
    film(Seconds(20));
    // Asks for 78 seconds, of which 60 are still to come. The game ends at once, so just the 18
    // before the mark exist. The waiting moment has to hold on to the film after the recorder has
    // dropped it.
    ASSERT_TRUE(clips().moments.mark(
        {.at = clock->unix_millis(), .importance = 3, .before = Seconds(18), .after = Seconds(60)}));
    core.app->playing.set(std::nullopt);
    pass(Milliseconds(500), 2);
    EXPECT_FALSE(recorder.status().running);
    clock->advance(Minutes(1));
    EXPECT_EQ(next_clip().seconds, 18);
}

TEST_F(RecorderTest, AFewMomentsWaitAtMost)
{
    apply();
    film(Seconds(4));
    Moment moment{.at = clock->unix_millis(), .importance = 3, .before = Seconds(2), .after = Seconds(60)};
    int accepted = 0;
    // The clock stands still and all of them end a minute from now, so none leaves the list during
    // the loop: the first 8 fill it and the rest are refused.
    for (int i = 0; i < 3000; ++i)
        accepted += clips().moments.mark(moment);
    EXPECT_EQ(accepted, 8);
    settings.enabled = false;
    // The two sleepers are the recorder and the one job that serves all the moments.
    apply(2);
    clock->advance(Minutes(1));
    for (int i = 0; i < accepted; ++i)
        next_clip();
}

TEST_F(RecorderTest, TheNoteOfOneScreenshotIsNotInTheNext)
{
    apply();
    core.toasts->show_clip();
    ASSERT_TRUE(shell.find("clip-toast"));
    (void)clips().saver.save_screenshot();
    EXPECT_FALSE(shell.find("clip-toast"));
}

TEST_F(RecorderTest, FollowsOnlyMedalsNewClips)
{
    auto medal = pc.folders->videos() / "Medal/Clips/Drumlin";
    // Lies there before the setting is switched on, so it must not lead to a clip.
    ASSERT_TRUE(replace_file(medal / "old.mp4", "1"));
    set_time(medal / "old.mp4", 1000);
    settings.medal = true;
    apply();
    film(Seconds(4), Seconds(4));
    ASSERT_TRUE(replace_file(medal / "new.mp4", "1"));
    // Brings the clock to the end of the 8 seconds laid down, fewer than the 10 set, so the clip
    // has 8.
    pass(Seconds(4));
    EXPECT_EQ(next_clip().seconds, 8);
    EXPECT_EQ(sentence(clips().saver.save_screenshot()), "That was just done.");
    EXPECT_EQ(sound->played.copy().size(), 1);
}

}
