#include "base/clock.h"

#include <future>
#include <latch>
#include <thread>

#include <sys/syscall.h>
#include <unistd.h>

#include <gtest/gtest.h>

#include "base/jobs.h"
#include "base/no_further_threads.h"

namespace {

std::atomic<time_t> slept = 0; // by the PC, in seconds

}

// In place of the system's: a test lets the PC sleep for hours.
extern "C" int clock_gettime(clockid_t clock, timespec* now) noexcept
{
    auto result = static_cast<int>(syscall(SYS_clock_gettime, clock, now));
    if (clock == CLOCK_BOOTTIME)
        now->tv_sec += slept;
    return result;
}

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

TEST(Clock, GoesOnWhileThePcSleeps)
{
    SystemClock clock;
    auto evening = clock.uptime();
    slept = 8 * 3600;
    EXPECT_GE(clock.uptime() - evening, Hours(8));
    EXPECT_TRUE(clock.wait(Milliseconds(1))); // not eight hours late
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

TEST(Jobs, WaitForAThreadWhereTheSystemGivesNone)
{
    std::vector<int> done;
    std::promise<void> go_on;
    JobPool jobs, without_threads;
    jobs.run([&] { go_on.get_future().wait(); });
    NoFurtherThreads shortage;
    for (int i = 0; i < 3; ++i)
        jobs.run([&done, i] { done.push_back(i); });
    go_on.set_value();
    jobs.await_idle();
    EXPECT_EQ(done, (std::vector{0, 1, 2})); // one after the other, on the thread that was there

    without_threads.run([&] { done.push_back(3); });
    without_threads.await_idle();
    EXPECT_EQ(done.back(), 3);
}

TEST(Jobs, GetTheirThreadsWhenTheSystemHasSomeAgain)
{
    std::latch all(3);
    JobPool jobs;
    {
        NoFurtherThreads shortage;
        jobs.run([&] { all.arrive_and_wait(); });
        jobs.run([&] { all.arrive_and_wait(); });
    }
    jobs.run([&] { all.arrive_and_wait(); });
    jobs.await_idle();
}

}
