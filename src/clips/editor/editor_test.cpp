/*
 * Tests the export planning on plain values and the editor on small videos that ffmpeg really
 * makes. The plan tests feed requests to checked_request and pass_for_size with a made-up probe.
 * The editor tests lay a video in a folder outside the recorder's own, export or convert it, and
 * mostly judge the result by opening the copy again.
 */
#include <cmath>

#include "clips/clip_folder.h"
#include "clips/clips_fixture.h"
#include "clips/editor/export_plan.h"

namespace pexlo {

namespace {

// Ten minutes of 1920x1080 at 60 pictures a second and 16,000 kbps, with two sound tracks; the
// numbers expected below follow from these.
const ClipProbe match{600, 1920, 1080, 60, 16'000, true, {{0, "Game"}, {1, "Discord"}}};

// Lays three-second test videos in a folder that is not below the output folder, so that copies
// must turn up in exports, under the same folder name. lay_video returns the id under which the
// library knows the file.
class EditorTest : public ClipsTest {
protected:
    // Of an odd size, as a window's recording may be.
    std::string lay_video(const std::string& name, const Arguments& more = {"-c:v", "mpeg4"})
    {
        make_folder(folder);
        // The extra arguments stand between the first input and the output, so they can add a
        // second input as well as choose a codec.
        EXPECT_TRUE(clips().encoder.run(joined(
            {{"-f", "lavfi", "-i", "testsrc=size=65x37:duration=3"}, more, {(folder / name).string()}})));
        return clips().library.register_file(folder / name);
    }
    ClipProbe exported(const std::string& id, const ExportRequest& request)
    {
        // Probes the written copy, so the tests see what is in the file and not what was asked
        // for.
        auto copy = clips().editor.export_clip(id, request);
        EXPECT_TRUE(copy) << sentence(copy);
        return clips().editor.open(copy.value().id).value().probe;
    }

    Path folder = pc.folders->videos() / "Medal" / "Drumlin";
    Path exports = pc.folders->videos() / "Pexlo" / "Drumlin";
};

}

TEST(ExportPlan, ARequestMustFitTheClip)
{
    // NAN fails every comparison and so the first check. 599.8 to 700 is cut to 600, which leaves
    // 0.2 seconds. UINT32_MAX + 32 would wrap round to 31 in 32 bits and seem to fit.
    const std::pair<ExportRequest, const char*> refused[] = {
        {{-1, 5}, "The end must come after the start."},
        {{NAN, 5}, "The end must come after the start."},
        {{599.8, 700}, "A clip must be at least half a second."},
        {{0, 5, Crop{0, 0, 15, 16}}, "The part of the picture to keep is outside the picture."},
        {{0, 5, Crop{UINT32_MAX, 0, 32, 32}}, "The part of the picture to keep is outside the picture."},
        {{0, 5, {}, {{0}, {1}, {0}}}, "There are more sound tracks in the request than in the clip."},
        {{0, 5, {}, {{2}}}, "That sound track is not in the clip."},
    };
    for (const auto& [request, why] : refused)
        EXPECT_EQ(checked_request(request, match), said(why));
    // The crop just fits, as 1903 + 17 is 1920, and is then rounded down to even numbers. The end
    // is cut to 600, and the volumes 5 and -1 to 2 and 0.
    EXPECT_EQ(checked_request({1, 700, Crop{1903, 1, 17, 17}, {{0, 5}, {1, -1}}}, match),
              (ExportRequest{1, 600, Crop{1902, 0, 16, 16}, {{0, 2}, {1, 0}}}));
}

TEST(ExportPlan, ASizeLimitCostsPicturesAndThenLines)
{
    // Ten seconds leave 144,000 / 10 - 96 = 14,304 kbps, enough for everything. Thirty leave
    // 4,704, below the 7,465 that 1080 lines need at 60 pictures but above the 3,733 at 30. With
    // 240 kbps nothing fits, and the last, smallest choice is taken.
    const std::pair<ExportRequest, ExportPass> plans[] = {
        {{0, 10}, {std::nullopt, 14'304, 60, 96}},
        {{0, 30}, {std::nullopt, 4'704, 30, 96}},
        {{0, 60}, {PixelSize{1280, 720}, 2'304, 30, 96}},
        {{0, 600, {}, {{0, 1, true}}}, {PixelSize{640, 360}, 240, 30, 64}},
    };
    for (const auto& [request, pass] : plans)
        EXPECT_EQ(pass_for_size(request, match, 20'000'000), pass) << request.end;
}

TEST_F(EditorTest, CopiesOfAnotherProgramsClipGoToTheOwnFolder)
{
    auto id = lay_video("Match.mkv");
    EXPECT_EQ(clips().editor.export_clip(id, {1, 2}).value().name, "Match (edit).mp4");
    // The end of 99 is cut to the 3 seconds that the video has, and the taken name moves the copy
    // on to "edit 2".
    auto whole = clips().editor.export_clip(id, {0, 99}).value();
    EXPECT_EQ(clips().library.find(whole.id), exports / "Match (edit 2).mp4");
    EXPECT_EQ(whole.seconds, 3);
    EXPECT_TRUE(clips().editor.export_clip(id, {.end = 1, .target = ExportTarget::Discord}).value().copied);

    auto playable = clips().editor.make_playable(id).value();
    EXPECT_FALSE(playable.cached);
    // The source is 65 wide; the conversion cuts the odd column away.
    EXPECT_EQ(clips().editor.open(playable.id).value().probe.width, 64);
    EXPECT_EQ(clips().editor.make_playable(id), (PlayableResult{playable.id, true}));
}

TEST_F(EditorTest, AMutedCopyEndsWithThePicture)
{
    // The sound lasts 6 seconds and the picture 3. A muted track is neither written nor waited
    // for, so the shorter copy is no failure.
    for (const auto* name : {"longer sound.mp4", "longer sound.mkv"}) {
        auto id = lay_video(name, {"-f", "lavfi", "-i", "sine=duration=6", "-c:v", "mpeg4"});
        EXPECT_NEAR(exported(id, {.end = 6, .tracks = {{.index = 0, .mute = true}}}).duration, 3, 0.1)
            << name;
    }
}

TEST_F(EditorTest, APictureThatMp4CannotHoldIsConverted)
{
    // The whole clip is asked for, which would be copied as it is if its format were on the list
    // for mp4.
    EXPECT_EQ(exported(lay_video("page.webm", {"-c:v", "libvpx"}), {.end = 3}).picture_format, "h264");
}

TEST_F(EditorTest, APicturesPartIsTakenAsItIsShown)
{
    auto id = lay_video("phone.mp4");
    // A phone that was held upright films lying down, and notes in the file how to turn that.
    auto file = read_file(folder / "phone.mp4").value();
    constexpr char quarter_turn[] = "\0\0\0\0\0\1\0\0\0\0\0\0\377\377\0\0";
    // The length is given outright because the bytes contain zeros, at which a plain C string
    // would end.
    file.replace(file.find("tkhd") + 44, sizeof quarter_turn - 1, quarter_turn, sizeof quarter_turn - 1);
    ASSERT_TRUE(replace_file(folder / "phone.mp4", file));
    // Fits only the turned picture of 37x65: 24 + 40 is 64, far below the 37 lines of the picture
    // as stored.
    auto probe = exported(id, {.end = 2, .crop = Crop{4, 24, 32, 40}});
    EXPECT_EQ(std::pair(probe.width, probe.height), std::pair(32u, 40u));
}

TEST_F(EditorTest, WhatStaysTooLargeIsTriedThreeTimesAndRemoved)
{
    auto id = lay_video("Match.mp4");
    // Answers in ffmpeg's place when an argument contains "discord". It notes the video rate,
    // tells two finished seconds so that the run does not count as cut off, and makes the last
    // argument, the output, a file of 25,000,000 bytes.
    children->before_ffmpeg(R"(case "$*" in *discord*) for last; do :; done
        echo "$*" | sed 's/.*-b:v \([0-9]*\)k.*/\1/' >> "${last%/*}/../rates"
        echo out_time_us=2000000; exec truncate -s 25000000 "$last";; esac)");
    EXPECT_EQ(sentence(clips().editor.export_clip(id, {.end = 2, .target = ExportTarget::Discord})),
              "It could not be made small enough for Discord. Try a shorter part.");
    // Two seconds without sound start at 144,000 / 2 = 72,000 kbps. Three rates and no fourth show
    // where the trying stops.
    EXPECT_EQ(read_file(exports / "../rates"), "72000\n54144\n40716\n");
    EXPECT_TRUE(folder_entries(exports).empty());
}

}
