/*
 * Adds captured sounds together, with a queue for each source so that pieces of differing sizes
 * stay aligned. add() fills the queues, and take() mixes as many bytes as the shortest awaited
 * queue holds. A source that falls too far behind is no longer awaited until it brings something
 * again.
 */
#include "platform/sound_mixer.h"

#include <algorithm>
#include <cstring>

#include "platform/sound.h"

namespace pexlo {

namespace {

constexpr std::size_t longest_wait = sound_frames_per_second * sound_frame_bytes * 60 / 1000;

}

void SoundMixer::add(std::uint32_t source, std::string_view frames)
{
    if (frames.empty())
        return;
    auto& queue = queues_[source];
    queue.frames += frames;
    queue.awaited = true;
}

void SoundMixer::remove(std::uint32_t source)
{
    if (auto found = queues_.find(source); found != queues_.end())
        found->second.awaited = false;
}

void SoundMixer::take(std::string& frames)
{
    std::size_t longest = 0;
    for (const auto& [source, queue] : queues_)
        longest = std::max(longest, queue.frames.size());
    auto size = longest;
    for (auto& [source, queue] : queues_) {
        // A queue more than 11,520 bytes (60 ms) behind the longest stops holding up the rest.
        if (longest - queue.frames.size() > longest_wait)
            queue.awaited = false;
        if (queue.awaited)
            size = std::min(size, queue.frames.size());
    }

    // Wider than a sample, so 30000 + 10000 stays 40000 until it is clamped to 32767.
    std::vector<std::int32_t> sums(size / 2);
    for (auto& [source, queue] : queues_) {
        for (std::size_t i = 0; i < std::min(size, queue.frames.size()) / 2; ++i) {
            std::int16_t sample;
            std::memcpy(&sample, queue.frames.data() + 2 * i, 2);
            sums[i] += sample;
        }
        // A queue shorter than size is emptied here; past its end it counted as silence.
        queue.frames.erase(0, size);
    }
    std::erase_if(queues_, [](const auto& one) { return !one.second.awaited && one.second.frames.empty(); });
    for (auto sum : sums) {
        auto sample = static_cast<std::int16_t>(std::clamp(sum, -32768, 32767));
        frames.append(reinterpret_cast<const char*>(&sample), 2);
    }
}

}
