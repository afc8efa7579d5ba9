/*
 * Feeds the pacer made-up sound at chosen times and compares what it gives out byte by byte, so
 * that silence, cuts and delays show in their exact places. Time is only a number passed in, so
 * nothing sleeps. Different byte values tell the pieces apart, and zero is silence.
 */
#include "clips/sound/pacer.h"

#include <gtest/gtest.h>

namespace pexlo {

TEST(SoundPacer, SendsAsMuchAsTimeHasPassed)
{
    auto lasting = [](int milliseconds, char byte) {
        return std::string(static_cast<std::size_t>(milliseconds) * 192, byte);
    };
    SoundPacer pacer(Milliseconds(1000));
    auto at = [&](int time) { return pacer.take_due(Milliseconds(time)); };
    EXPECT_EQ(at(900), "");
    pacer.add(lasting(5, 'a'));
    EXPECT_EQ(at(1020), lasting(5, 'a')) << "a little stays owed";
    EXPECT_EQ(at(1040), lasting(35, 0));
    // The queue now holds 360 ms. With 10 due, 350 would stay, more than the 200 allowed, so the
    // oldest 300 go: all of b.
    pacer.add(lasting(300, 'b') + lasting(60, 'c'));
    EXPECT_EQ(at(1050), lasting(10, 'c')) << "a backlog is cut to 50 ms";
    EXPECT_EQ(at(1200), lasting(50, 'c') + lasting(100, 0));
    pacer.add(lasting(20, 'd'), Milliseconds(1400));
    EXPECT_EQ(at(1400), lasting(180, 0) + lasting(20, 'd')) << "it was silent before";
    EXPECT_EQ(at(8 * 3600 * 1000), "") << "the PC has slept";
    EXPECT_EQ(at(8 * 3600 * 1000 + 100), lasting(100, 0));
}

TEST(SoundPacer, CatchesUpWithASoundThatCameLate)
{
    auto half = [](int number) { return std::string(50 * 192, static_cast<char>(number)); };
    auto piece = [&](int number) { return half(number) + half(number); };
    SoundPacer pacer(Milliseconds(0));
    auto at = [&](int number) { return pacer.take_due(Milliseconds(number * 100)); };
    auto hear = [&](int number) { pacer.add(piece(number), Milliseconds(number * 100 - 1)); };
    EXPECT_EQ(at(1), piece(0));
    hear(1);
    // The look at 1099 ms still counts the empty queue of 99 ms. The next one, at 2099 ms, finds
    // that 100 ms were always waiting and drops 50, so piece 21 moves up by half.
    for (int number = 2; number < 30; ++number) {
        hear(number);
        EXPECT_EQ(at(number), number <= 20 ? piece(number - 1) : half(number - 1) + half(number));
    }
}

TEST(SoundPacer, ALiveSoundThatIsLateAgainAndAgainHasOneHole)
{
    SoundPacer pacer(Milliseconds(0));
    std::string sent;
    for (int now = 0, heard = 0; now < 30'000; now += 10) {
        if (now % 3000 >= 130) { // before that, its thread gets no time
            pacer.add(std::string(static_cast<std::size_t>(now - heard) * 192, 'a'));
            heard = now;
        }
        sent += pacer.take_due(Milliseconds(now));
    }
    // The first 120 ms go out as silence, and the sound then stays 120 ms behind. That reserve
    // bridges each later gap but for 10 ms, which stay owed.
    auto hole = sent.find_first_not_of('\0');
    EXPECT_LE(hole, 130u * 192);
    EXPECT_EQ(sent.find('\0', hole), std::string::npos);
    EXPECT_EQ(sent.size(), 29'990u * 192);
}

TEST(SoundPacer, DropsNothingOfASoundInLargePieces)
{
    SoundPacer pacer(Milliseconds(0));
    std::string sent;
    for (int now = 0; now < 5000; now += 20) {
        // No more than 20 ms are left when the next piece comes, too little for catching up to
        // cut.
        if (now % 100 == 0)
            pacer.add(std::string(100 * 192, 'a'), Milliseconds(now));
        sent += pacer.take_due(Milliseconds(now));
    }
    EXPECT_EQ(sent, std::string(4980 * 192, 'a'));
}

}
