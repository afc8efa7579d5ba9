/*
 * Checks the mixer's sums frame by frame: clamping at both ends, waiting for a slower source, and
 * going on without one that pauses.
 */
#include "platform/sound_mixer.h"

#include <gtest/gtest.h>

namespace pexlo {

namespace {

std::string frames_of(std::int16_t sample, std::size_t count)
{
    std::vector<std::int16_t> samples(2 * count, sample);
    return {reinterpret_cast<const char*>(samples.data()), 4 * count};
}

std::string taken(SoundMixer& mixer)
{
    std::string frames;
    mixer.take(frames);
    return frames;
}

}

TEST(SoundMixer, AddsUpWithoutOverflowAndWaitsForTheSlower)
{
    SoundMixer mixer;
    mixer.add(1, frames_of(30000, 1) + frames_of(-20000, 1) + frames_of(5, 1));
    mixer.add(2, frames_of(10000, 1) + frames_of(-20000, 1));
    EXPECT_EQ(taken(mixer), frames_of(32767, 1) + frames_of(-32768, 1));
    EXPECT_EQ(taken(mixer), "");
    // Source 1 still holds its 5, so one frame gives 5 + 2 = 7, and the second 2 waits until
    // source 1 is removed.
    mixer.add(2, frames_of(2, 2));
    EXPECT_EQ(taken(mixer), frames_of(7, 1));
    mixer.remove(1);
    EXPECT_EQ(taken(mixer), frames_of(2, 1));
}

TEST(SoundMixer, APausedSoundHoldsUpNoOther)
{
    SoundMixer mixer;
    mixer.add(1, frames_of(1, 1));
    // 4,800 frames last 100 ms, which puts source 1 more than 60 ms behind.
    mixer.add(2, frames_of(2, 4800));
    EXPECT_EQ(taken(mixer), frames_of(3, 1) + frames_of(2, 4799));
    mixer.add(2, frames_of(2, 1));
    EXPECT_EQ(taken(mixer), frames_of(2, 1));
}

}
