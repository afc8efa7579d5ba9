#include "base/clock.h"

namespace pexlo {

bool Clock::wait(Milliseconds time)
{
    Bell never;
    return wait(time, never) == Woke::Time;
}

Clock::Woke Clock::wait(Milliseconds time, Bell& bell)
{
    auto deadline = uptime() + time;
    std::unique_lock lock(mutex_);
    for (;;) {
        if (stopping_)
            return Woke::Stopping;
        if (bell.rung_) {
            bell.rung_ = false;
            return Woke::Bell;
        }
        lock.unlock();
        bool over = uptime() >= deadline;
        lock.lock();
        if (over && !bell.rung_ && !stopping_)
            return Woke::Time;
        if (!over && !bell.rung_ && !stopping_)
            sleep(lock, deadline);
    }
}

void Clock::ring(Bell& bell)
{
    std::scoped_lock lock(mutex_);
    bell.rung_ = true;
    wake_sleepers();
}

void Clock::stop()
{
    std::scoped_lock lock(mutex_);
    stopping_ = true;
    wake_sleepers();
}

std::int64_t SystemClock::unix_millis() const
{
    auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::floor<Milliseconds>(now).count();
}

Milliseconds SystemClock::uptime() const
{
    return std::chrono::floor<Milliseconds>(std::chrono::steady_clock::now().time_since_epoch());
}

void SystemClock::sleep(std::unique_lock<std::mutex>& lock, Milliseconds deadline)
{
    changed_.wait_until(lock, std::chrono::steady_clock::time_point(deadline));
}

std::int64_t ManualClock::unix_millis() const
{
    std::scoped_lock lock(mutex_);
    return start_ + passed_.count();
}

Milliseconds ManualClock::uptime() const
{
    std::scoped_lock lock(mutex_);
    return passed_;
}

void ManualClock::advance(Milliseconds time)
{
    std::scoped_lock lock(mutex_);
    passed_ += time;
    wake_sleepers();
}

void ManualClock::await_sleepers(int count)
{
    std::unique_lock lock(mutex_);
    fell_asleep_.wait(lock, [&] { return sleepers_ >= count; });
}

void ManualClock::sleep(std::unique_lock<std::mutex>& lock, Milliseconds deadline)
{
    // The time may have moved between the caller's look at it and this lock.
    if (passed_ >= deadline)
        return;
    ++sleepers_;
    fell_asleep_.notify_all();
    changed_.wait(lock, [&, round = round_] { return round_ != round; });
}

void ManualClock::wake_sleepers()
{
    sleepers_ = 0;
    ++round_;
    changed_.notify_all();
}

}
