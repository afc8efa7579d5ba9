#include "clips/sound/pacer.h"

#include <algorithm>

#include "platform/sound.h"

namespace pexlo {

namespace {

constexpr std::int64_t frames_in(Milliseconds time)
{
    return time.count() * std::int64_t{sound_frames_per_second} / 1000;
}

constexpr std::size_t bytes_of(std::int64_t frames)
{
    return static_cast<std::size_t>(frames) * sound_frame_bytes;
}

constexpr auto longest_backlog = frames_in(Milliseconds(200)), kept_backlog = frames_in(Milliseconds(50));
constexpr auto longest_owed = frames_in(Milliseconds(25)), longest_pause = frames_in(Minutes(1));
constexpr Milliseconds between_looks = Seconds(1);

}

void SoundPacer::add(std::string_view frames, Milliseconds now)
{
    catch_up(now);
    auto missing = due(now) - static_cast<std::int64_t>((queue_.size() + frames.size()) / sound_frame_bytes);
    if (!frames.empty() && missing > longest_owed)
        queue_.append(bytes_of(missing), '\0');
    add(frames);
}

std::int64_t SoundPacer::due(Milliseconds now)
{
    auto due = frames_in(now - start_) - sent_;
    if (due < longest_pause)
        return due;
    sent_ += due; // Nobody waits for the silence of a PC that has slept.
    return 0;
}

std::string SoundPacer::take_due(Milliseconds now)
{
    auto due = this->due(now);
    if (due < 1)
        return {};
    auto queued = static_cast<std::int64_t>(queue_.size() / sound_frame_bytes);
    if (queued - due > longest_backlog)
        queue_.erase(0, bytes_of(queued - due - kept_backlog));
    auto taken = std::min(due, queued);
    auto frames = queue_.substr(0, bytes_of(taken));
    queue_.erase(0, frames.size());
    if (due - taken > longest_owed)
        frames.resize(bytes_of(taken = due));
    sent_ += taken;
    return frames;
}

// Whatever follows a sound that came late, in whose place silence was sent, would be late too. A little of
// that stays: the next one that is late does no harm then.
void SoundPacer::catch_up(Milliseconds now)
{
    always_waiting_ = std::min(always_waiting_, queue_.size());
    if (now - looked_at_ < between_looks)
        return;
    if (always_waiting_ > bytes_of(kept_backlog + longest_owed))
        queue_.erase(0, always_waiting_ - bytes_of(kept_backlog));
    always_waiting_ = SIZE_MAX;
    looked_at_ = now;
}

}
