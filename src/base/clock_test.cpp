#include "base/clock.h"

#include <thread>

#include <gtest/gtest.h>

#include "base/jobs.h"

namespace pexlo {

TEST(Clock, TheSystemsClockWakesWhoeverIsMeant)
{
    SystemClock clock;
    Bell there, back, other;
    std::jthread bystander([&] { EXPECT_EQ(clock.wait(Hours(1), other), Clock::Woke::Stopping); });
    std::jthread echo([&] {
        while (clock.wait(Hours(1), there) == Clock::Woke::Bell)
            clock.ring(back);
    });
    for (int i = 0; i < 100; ++i) {
        clock.ring(there);
        EXPECT_EQ(clock.wait(Minutes(1), back), Clock::Woke::Bell);
    }
    clock.stop();
}

TEST(Clock, WaitsEndByTimeBellOrStop)
{
    ManualClock clock(1000);
    Bell bell;
    std::vector<Clock::Woke> woke;
    std::jthread sleeper([&] {
        for (int i = 0; i < 3; ++i)
            woke.push_back(clock.wait(Seconds(10), bell));
    });
    clock.await_sleepers(1);
    clock.advance(Seconds(9)); // not yet
    clock.await_sleepers(1);
    clock.advance(Seconds(1));
    clock.await_sleepers(1);
    clock.ring(bell);
    clock.await_sleepers(1);
    clock.stop();
    sleeper.join();
    EXPECT_EQ(woke, (std::vector{Clock::Woke::Time, Clock::Woke::Bell, Clock::Woke::Stopping}));
    EXPECT_EQ(clock.unix_seconds(), 1010);
    EXPECT_FALSE(clock.wait(Seconds(1))); // later waits end at once too
}

TEST(Clock, ARingBeforeTheWaitIsNotLost)
{
    ManualClock clock;
    Bell bell;
    clock.ring(bell);
    EXPECT_EQ(clock.wait(Hours(1), bell), Clock::Woke::Bell);
}

TEST(Jobs, ManyWaitAtOnce)
{
    // Each job waits until all have begun, so fewer threads than jobs would never finish.
    constexpr int count = 50;
    std::mutex mutex;
    std::condition_variable changed;
    int begun = 0;
    JobPool jobs;
    for (int i = 0; i < count; ++i)
        jobs.run([&] {
            std::unique_lock lock(mutex);
            ++begun;
            changed.notify_all();
            changed.wait(lock, [&] { return begun == count; });
        });
    jobs.await_idle();
    EXPECT_EQ(begun, count);
}

}
