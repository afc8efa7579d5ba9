/*
 * Makes short tones by calculation and hands them to Sound as 16-bit samples. play_tone looks up
 * the segments of a tone, appends the samples of each to one waveform and plays it, repeated for
 * the two rings and once for the others.
 */
#include "calls/tones.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace pexlo {

namespace {

constexpr int samples_per_second = 16'000;

// One or two sines; without any, a pause.
struct Segment {
    // A frequency of zero adds nothing, as its sine stays at zero.
    int milliseconds;
    double hertz = 0, second_hertz = 0;
};

std::vector<Segment> segments_of(Tone tone)
{
    switch (tone) {
    case Tone::Ring:
        // The closing pause belongs to the waveform, so it also parts the repeats: one round lasts
        // 3040 milliseconds.
        return {{420, 440, 480}, {200}, {420, 440, 480}, {2000}};
    case Tone::Ringback:
        return {{1000, 425}, {3000}};
    case Tone::Connected:
        return {{90, 660}, {40}, {140, 880}};
    case Tone::Ended:
        return {{120, 520}, {40}, {200, 390}};
    case Tone::Clip:
        return {{70, 988}, {20}, {120, 1319}};
    case Tone::Shot:
        return {{80, 1175}};
    }
    return {};
}

void append(std::vector<std::int16_t>& samples, const Segment& segment)
{
    // Two sines add up to 2 at most, so a sample stays within about 10'485 and fits 16 bits.
    constexpr double loudness = 0.16 * 32767;
    constexpr double fade = 192; // samples at each end, or it clicks
    // 90 milliseconds make 1440 samples.
    int count = segment.milliseconds * samples_per_second / 1000;
    for (int i = 0; i < count; ++i) {
        double turn = 2 * std::numbers::pi * i / samples_per_second;
        double wave = std::sin(segment.hertz * turn) + std::sin(segment.second_hertz * turn);
        // Rises from 0 at the first sample over 0.5 at sample 96 to 1 at sample 192, and falls
        // likewise towards the end.
        double envelope = std::min(std::min(i, count - 1 - i) / fade, 1.0);
        samples.push_back(static_cast<std::int16_t>(wave * envelope * loudness));
    }
}

}

void play_tone(Sound& sound, Tone tone)
{
    Waveform waveform{.samples_per_second = samples_per_second};
    for (const auto& segment : segments_of(tone))
        append(waveform.samples, segment);
    bool rings = tone == Tone::Ring || tone == Tone::Ringback;
    sound.play(std::move(waveform), rings ? Sound::Repeat::UntilStopped : Sound::Repeat::Once);
}

std::optional<Tone> tone_from_name(std::string_view name)
{
    if (name == "ring")
        return Tone::Ring;
    if (name == "ringback")
        return Tone::Ringback;
    if (name == "connected")
        return Tone::Connected;
    if (name == "ended")
        return Tone::Ended;
    return std::nullopt;
}

}
