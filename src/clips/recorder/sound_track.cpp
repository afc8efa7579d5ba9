/*
 * Feeds one sound to ffmpeg through a local socket, as raw 16-bit stereo at 48,000 frames a
 * second. A thread of its own accepts the connection, sends a little silence so that ffmpeg gets
 * on with opening its inputs, and waits for release() to say when the picture began. From then on
 * it captures, and a pacer decides how much is due. The track ends when ffmpeg takes no more, when
 * it is destroyed or when the program stops.
 */
#include "clips/recorder/sound_track.h"

#include <fmt/format.h>

#include "base/thread_name.h"
#include "clips/sound/pacer.h"
#include "platform/folders.h"
#include "platform/sound.h"
#include "platform/whose_sound.h"

namespace pexlo {

namespace {

// ffmpeg reads this much of an input before it opens the next one.
constexpr std::size_t opening_bytes = 4096;
// At 4 bytes a frame these are 1024 frames, or 21 ms.
constexpr Milliseconds opening_time{opening_bytes / sound_frame_bytes * 1000 / sound_frames_per_second};

constexpr Milliseconds between_looks = Seconds(3), patience = Seconds(5);
constexpr Milliseconds longest_silence{100}; // at once; what plays comes every 20 ms

std::unique_ptr<SoundCapture> open_capture(Sound& sound, TrackKind kind, std::optional<ProcessId> discord)
{
    if (kind == TrackKind::Microphone)
        return sound.capture_microphone();
    if (kind == TrackKind::Discord)
        return discord ? sound.capture_tree(*discord, Sound::Tree::Only) : nullptr;
    // The game's sound is everything but Discord. Where that cannot be had, the whole output is
    // taken, Discord included.
    auto capture = discord ? sound.capture_tree(*discord, Sound::Tree::AllBut) : nullptr;
    return capture ? std::move(capture) : sound.capture_output();
}

}

Result<std::unique_ptr<SoundTrack>> SoundTrack::open(Core& core, TrackKind kind)
{
    auto socket = fmt::format("pexlo-sound-{}-{}", core.system.processes->own(), std::to_underlying(kind));
    auto listener = core.system.sockets->listen(socket);
    auto not_started = said("The sound could not be started.");
    if (!listener)
        return not_started;
    try {
        return std::make_unique<SoundTrack>(core, kind, std::move(socket), *std::move(listener));
    } catch (const std::system_error&) { // no thread was to be had
        return not_started;
    }
}

// The thread starts in here and uses the other members, so thread_ has to stay the last one
// declared: it is then made last and joined first.
SoundTrack::SoundTrack(Core& core, TrackKind kind, std::string socket,
                       std::unique_ptr<LocalListener> listener)
    : core_(core)
    , kind_(kind)
    , socket_(std::move(socket))
    , listener_(std::move(listener))
    , thread_([this](std::stop_token stop) {
        name_thread("pexlo-clipsound");
        serve(stop);
        has_ended_ = true;
    })
{}

SoundTrack::~SoundTrack()
{
    // The stop is requested first, so that a thread woken by the other two calls already sees it.
    // Closing ends the wait for ffmpeg, ringing the other waits; thread_ then joins by itself.
    thread_.request_stop();
    listener_->close();
    core_.clock->ring(released_);
}

std::string SoundTrack::label() const
{
    constexpr const char* labels[] = {"Game & system sound", "Discord", "Microphone"};
    return labels[std::to_underlying(kind_)];
}

Arguments SoundTrack::input() const
{
    auto address = "unix:" + (core_.system.folders->runtime() / socket_).string();
    return joined(
        {{"-f", "s16le", "-ar", "48000", "-ac", "2"},
         {"-probesize", "32", "-analyzeduration", "0", "-thread_queue_size", "4096", "-i", address}});
}

void SoundTrack::release(Milliseconds picture_began)
{
    // It is the optional that is tested and not the time in it, so a beginning at 0 counts too.
    if (picture_began_.with([&](auto& began) { return !began && (began = picture_began); }))
        core_.clock->ring(released_);
}

void SoundTrack::serve(std::stop_token stop)
{
    auto encoder = listener_->accept();
    listener_->close();
    if (!encoder || !encoder->write(std::string(opening_bytes, '\0'), patience))
        return;
    // Without a release in this time the track ends with nothing but its opening silence.
    core_.clock->wait(Seconds(40), released_);
    // The silence already sent stands for the first 21 ms, so with a picture from 10,000 the
    // captured sound starts at 10,021.
    if (auto began = picture_began_.copy())
        stream(*encoder, *began + opening_time, stop);
}

void SoundTrack::stream(LocalConnection& encoder, Milliseconds start, std::stop_token stop)
{
    auto& clock = *core_.clock;
    auto& sound = *core_.system.sound;
    SoundPacer pacer(start);
    std::unique_ptr<SoundCapture> capture;
    std::optional<ProcessId> discord;
    auto next_look = clock.uptime();
    while (!stop.stop_requested() && !clock.stopping()) {
        if (clock.uptime() >= next_look) {
            auto root = kind_ == TrackKind::Microphone
                            ? std::nullopt
                            : discord_root(*core_.system.processes, sound.playing_processes());
            // Discord may start, end or restart during a recording, and a capture is tied to one
            // process. The assignment in the call remembers which one this capture was opened for.
            if (!capture || root != discord)
                capture = open_capture(sound, kind_, discord = root);
            next_look = clock.uptime() + between_looks;
        }
        std::string frames;
        if (!capture) {
            // Takes the place of the wait in read(), or the loop would spin while there is nothing
            // to capture.
            clock.wait(longest_silence, released_);
        } else if (!capture->read(frames, longest_silence)) {
            // A lost device or process is looked for again in the next round, not only after 3 s.
            capture.reset();
            next_look = clock.uptime();
        }
        pacer.add(frames, clock.uptime());
        if (auto due = pacer.take_due(clock.uptime()); !due.empty() && !encoder.write(due, patience))
            return;
    }
}

}
