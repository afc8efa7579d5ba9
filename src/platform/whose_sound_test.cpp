/*
 * Tests which process trees are chosen for capture, and how the scout follows changes among them.
 * Both tests share one family of processes; the second moves a manual clock, so that looks and
 * time limits come exactly when wanted.
 */
#include <gmock/gmock.h>

#include "platform/fake/fake_platform.h"
#include "platform/fake/fake_sound.h"
#include "platform/sound_scout.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::Key;

// One millisecond is 48 frames of 4 bytes, hence 192 bytes.
std::string lasting(int milliseconds, char byte)
{
    return std::string(static_cast<std::size_t>(milliseconds) * 192, byte);
}

class OtherProgramsTest : public testing::Test {
protected:
    OtherProgramsTest()
    {
        // The launcher, 2, stands above both Pexlo and the game, so its tree can't be captured
        // whole, but the game's can. Under the shell, 5, are a browser (6 above 7) and Discord (11
        // above 10).
        pc.processes->add(2, "C:\\launcher.exe");
        pc.processes->add(1, "C:\\pexlo.exe", 2);
        pc.processes->add(3, "C:\\engine.exe", 1);
        pc.processes->add(4, "C:\\game.exe", 2);
        pc.processes->add(5, "Z:\\bash");
        pc.processes->add(6, "Z:\\browser", 5);
        pc.processes->add(7, "Z:\\browser", 6);
        pc.processes->add(11, "Z:\\Discord", 5);
        pc.processes->add(10, "C:\\Discord.exe", 11);
    }

    FakeSystem pc;
};

}

TEST_F(OtherProgramsTest, NoTreeHoldsWhatIsLeftOut)
{
    std::vector<ProcessId> playing{0, 1, 2, 3, 4, 7, 10, 99};
    // 0 and 99 are not running, 2 is above Pexlo, and 1 and 3 are Pexlo and its child. 7 leads to
    // 6, and 10 to 11.
    EXPECT_THAT(OtherPrograms(*pc.processes, Voices::Heard).roots_of(playing), ElementsAre(4, 6, 11));
    EXPECT_THAT(OtherPrograms(*pc.processes, Voices::LeftOut).roots_of(playing), ElementsAre(4, 6));
    EXPECT_EQ(discord_root(*pc.processes), 11);
    pc.processes->add(9, "Z:\\vesktop", 5);
    EXPECT_EQ(discord_root(*pc.processes), 9);
    EXPECT_EQ(discord_root(*pc.processes, playing), 11);
}

TEST_F(OtherProgramsTest, TheScoutFollowsWhoPlays)
{
    auto sound = std::make_shared<FakeSound>();
    auto system = pc.platform();
    system.sound = sound;
    ManualClock clock;
    auto voices = std::make_shared<std::atomic<Voices>>(Voices::LeftOut);
    auto scout = capture_other_programs(system, clock, voices);
    auto read_after = [&](Milliseconds time) {
        clock.advance(time);
        std::string frames;
        EXPECT_TRUE(scout->read(frames, {}));
        return frames;
    };

    sound->processes.set({3, 4, 7, 10});
    read_after({});
    EXPECT_THAT(sound->captures.copy(), ElementsAre(Key("only 4"), Key("only 6")));
    *voices = Voices::Heard;
    // A second is more than the 300 ms between looks, so this read notices the new choice.
    read_after(Seconds(1));
    EXPECT_THAT(sound->captures.copy(), ElementsAre(Key("only 11"), Key("only 4"), Key("only 6")));
    *voices = Voices::LeftOut;
    read_after(Seconds(1));
    sound->captures.set({{"only 4", lasting(1, 1)}, {"only 6", lasting(1, 2)}});
    // Samples of 0x0101 and 0x0202 add up to 0x0303, which is the byte 3 throughout.
    EXPECT_EQ(read_after({}), lasting(1, 3));

    pc.processes->add(12, "Z:\\mumble", 4);
    sound->processes.set({4});
    read_after(Seconds(1));
    EXPECT_THAT(sound->captures.copy(), ElementsAre(Key("only 6"))) << "a voice program began below 4";
    // The browser was last seen playing eight seconds before this look, which is just enough to be
    // let go.
    read_after(Seconds(7));
    EXPECT_THAT(sound->captures.copy(), testing::IsEmpty());

    sound->absent = true;
    EXPECT_FALSE(capture_other_programs(system, clock, voices));
}

}
