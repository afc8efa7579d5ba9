#include "link/live_video.h"

#include <fmt/format.h>

#include "base/log.h"
#include "base/thread_name.h"
#include "clips/clips.h"
#include "link/flv_reader.h"

namespace pexlo {

namespace {

// A still picture is sent again, so that it sharpens and key pictures keep coming.
constexpr Milliseconds repeat_after(100);
// While somebody drags a window's corner, no encoder is started for each size.
constexpr Milliseconds size_settles(250);

// What a recording may hold back or think about, a stream may not.
Arguments without_delay(EncoderKind kind)
{
    if (kind == EncoderKind::Software)
        return {"-preset", "ultrafast"};
    if (kind == EncoderKind::Nvenc)
        return {"-zerolatency", "1", "-delay", "0"};
    return {};
}

}

LiveVideo::LiveVideo(Core& core, EncoderKind kind, LinkQuality quality,
                     std::function<void(std::string_view)> on_picture)
    : core_(core)
    , kind_(kind)
    , limits_(quality == LinkQuality::Low ? CaptureOptions{720, 30} : CaptureOptions{1080, 60})
    , kbps_(quality == LinkQuality::Low ? 4000 : 12'000)
    , on_picture_(std::move(on_picture))
{}

LiveVideo::~LiveVideo()
{
    capture_.reset();
    end_encoder();
}

Result<> LiveVideo::begin(CaptureSource source)
{
    capture_ =
        TRY(spawn_share_follow_thread(core_, source, limits_,
                                      {.picture = [this](PixelView picture, std::int64_t) { take(picture); },
                                       .source_gone = [this] { source_gone_ = true; }}));
    return {};
}

Result<> LiveVideo::tend()
{
    if (source_gone_)
        return said("What was shown has closed. Choose something else to show.");
    if (auto failure = encoder_ ? encoder_->failure() : std::nullopt) {
        log_warning("The link's encoder ended: {}", *failure);
        return said("The video encoder stopped. Choose what to show to try again.");
    }
    auto now = core_.clock->uptime();
    auto seen = feed_.copy();
    if (seen.size != seen.encoded_size && (!encoder_ || now - seen.resized_at >= size_settles))
        TRY(start_encoder(seen.size));
    if (auto feed = feed_.lock(); now - feed->fed_at >= repeat_after)
        feed->hand_on(now);
    return {};
}

void LiveVideo::Feed::hand_on(Milliseconds now)
{
    if (encoder && size == encoded_size && encoder->feed(picture))
        fed_at = now;
}

void LiveVideo::take(PixelView picture)
{
    auto bytes = std::make_shared<Bytes>();
    bytes->resize_and_overwrite(picture.size.pixels() * 3 / 2, [&](char* out, std::size_t) {
        to_nv12(picture, reinterpret_cast<std::uint8_t*>(out));
        return picture.size.pixels() * 3 / 2;
    });
    auto now = core_.clock->uptime();
    auto feed = feed_.lock();
    feed->picture = std::move(bytes);
    if (std::exchange(feed->size, picture.size) != picture.size)
        feed->resized_at = now;
    feed->hand_on(now);
}

Result<> LiveVideo::start_encoder(PixelSize size)
{
    end_encoder();
    auto& program = core_.clips->encoder;
    auto rate = fmt::format("{}k", kbps_);
    auto arguments = joined({
        {"-f", "rawvideo", "-pix_fmt", "nv12", "-probesize", "32", "-framerate",
         std::to_string(limits_.rate)},
        // A still source has few pictures, and is to have a key picture as often as others.
        {"-use_wallclock_as_timestamps", "1"},
        // Of what comes in: named for the output only, a newer ffmpeg would convert to them from others.
        Encoder::colours(),
        {"-video_size", fmt::format("{}x{}", size.width, size.height), "-i", "pipe:0"},
        program.video_arguments(kind_, kbps_, limits_.rate),
        without_delay(kind_),
        {"-maxrate", rate, "-bufsize", fmt::format("{}k", kbps_ / 4), "-bf", "0", "-fps_mode", "passthrough"},
        {"-f", "flv", "-flvflags", "no_duration_filesize", "-flush_packets", "1", "pipe:1"},
    });
    encoder_ =
        TRY(program.start({.arguments = std::move(arguments), .gives_output = true, .feed_capacity = 1}));
    reader_ = std::jthread([this, &encoder = *encoder_] {
        name_thread("pexlo-linkvideo");
        FlvReader output;
        for (Bytes bytes; !(bytes = encoder.read()).empty();)
            for (const auto& picture : output.add(bytes))
                on_picture_(picture);
    });
    auto feed = feed_.lock();
    feed->encoder = encoder_.get();
    feed->encoded_size = size;
    return {};
}

void LiveVideo::end_encoder()
{
    if (!encoder_)
        return;
    feed_.lock()->encoder = nullptr;
    encoder_->end();
    reader_ = {}; // joins it, if it could be started
    encoder_.reset();
}

}
