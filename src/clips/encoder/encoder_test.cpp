/*
 * Tests the choice of an encoder, the dropping feed and the reading of what ffmpeg and ffprobe
 * report. The first two put a shell script before ffmpeg, which decides what works and when input
 * is taken; the others call the parsers with plain text.
 */
#include "clips/clips_fixture.h"
#include "clips/encoder/reports.h"

namespace pexlo {

using enum EncoderKind;
using EncoderTest = ClipsTest;

TEST_F(EncoderTest, PicksWhatIsPreferredElseWhatWorksAndKeepsTheLast)
{
    auto& encoder = clips().encoder;
    children->before_ffmpeg("exit 1");
    EXPECT_EQ(sentence(encoder.pick()), "No video encoder works on this PC.");

    // The script finds the codec's name among the arguments, so Qsv, MediaFoundation and Software
    // pass. That all failed before was not remembered, or there would be no new trial.
    children->before_ffmpeg(R"(case "$*" in *h264_qsv*|*h264_mf*|*libx264*) exit 0;; *) exit 1;; esac)");
    EXPECT_EQ(encoder.pick(), Qsv);
    EXPECT_EQ(encoder.pick(EncoderPreference::Nvenc), Qsv);
    EXPECT_EQ(encoder.pick(EncoderPreference::Software), Software);
    encoder.give_up(Qsv);
    EXPECT_EQ(encoder.pick(), MediaFoundation);
    encoder.give_up(MediaFoundation);
    encoder.give_up(Software);
    // All three are given up now, and the one given up last remains.
    EXPECT_EQ(encoder.pick(), Software);
}

TEST_F(EncoderTest, AFeedDropsWhatASlowEncoderDoesNotTake)
{
    TemporaryFolder gate;
    children->before_ffmpeg("until [ -e open ]; do sleep 0.01; done; exec wc -c");
    auto process = *clips().encoder.start({.folder = gate.path(), .gives_output = true, .feed_capacity = 2});
    // Far more than a pipe usually holds, so the first write is stuck until the script starts to
    // read.
    auto chunk = std::make_shared<const Bytes>(4'000'000, 'x');
    std::size_t taken = 0;
    for (int i = 0; i < 10; ++i)
        taken += process->feed(chunk);
    EXPECT_THAT(taken, testing::AnyOf(2, 3)); // one may be on its way
    EXPECT_EQ(process->dropped(), 10 - taken);

    ASSERT_TRUE(replace_file(gate / "open", ""));
    // On its own thread, since stop() waits for the child while its output is read here. With 2
    // chunks taken, wc counts 8000000 bytes.
    std::jthread stopping([&] { process->stop(); });
    EXPECT_EQ(process->read(), std::to_string(taken * chunk->size()) + "\n");
}

TEST(EncoderReports, AProbeTakesWhatItUnderstands)
{
    auto probe = parse_clip_probe(R"({"format": {"duration": "12.5", "bit_rate": "8000999"}, "streams": [
        {"codec_type": "video", "width": 0, "height": -3, "avg_frame_rate": "0/0"}, 7,
        {"codec_type": "audio", "tags": {"title": " Game ", "handler_name": "x"}},
        {"codec_type": "video", "width": 1920, "height": 1080, "avg_frame_rate": "121/2"},
        {"codec_type": "audio", "tags": {"title": 5, "handler_name": "soundhandler"}},
        {"codec_type": "video", "width": 2, "height": 2}]})");
    // The video without a size is passed over, and the last one comes too late. 8000999 bits
    // become 8000 kbps; the number 5 is no title, and "soundhandler" counts as no name.
    EXPECT_EQ(probe, (ClipProbe{12.5, 1920, 1080, 60.5, 8000, true, {{0, "Game"}, {1, "Track 2"}}}));

    for (auto report : {"{}", "[]", R"({"format": {"duration": 3}})", R"({"format": {"duration": "inf"}})"})
        EXPECT_EQ(parse_clip_probe(report), said("That file has no length.")) << report;
    EXPECT_EQ(parse_clip_probe("{"), said("That file could not be read."));
}

TEST(EncoderReports, ProgressStartAndComplaints)
{
    EXPECT_EQ(parse_progress_line("out_time_us=2500000\r"), 2.5);
    for (auto line : {"out_time=00:00:02.5", "out_time_us=N/A", "out_time_ms=-1", "out_time_us="})
        EXPECT_EQ(parse_progress_line(line), std::nullopt) << line;
    EXPECT_EQ(
        first_picture_time("Input #1, x11grab\n  Duration: N/A, start: 1798290754.123456, bitrate: 5 kb/s\n"),
        1798290754123);
    EXPECT_EQ(ffmpeg_complaint("a\r\n\n b \nc\xff\n", 2), "b | c\uFFFD");
}

}
