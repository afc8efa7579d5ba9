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
    pacer.add(lasting(300, 'b') + lasting(60, 'c'));
    EXPECT_EQ(at(1050), lasting(10, 'c')) << "a backlog is cut to 50 ms";
    EXPECT_EQ(at(1200), lasting(50, 'c') + lasting(100, 0));
    pacer.add(lasting(20, 'd'), Milliseconds(1400));
    EXPECT_EQ(at(1400), lasting(180, 0) + lasting(20, 'd')) << "it was silent before";
    EXPECT_EQ(at(8 * 3600 * 1000), "") << "the PC has slept";
    EXPECT_EQ(at(8 * 3600 * 1000 + 100), lasting(100, 0));
}

}
