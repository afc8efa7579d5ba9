#include "base/clock.h"

#include <ctime>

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
            sleep(lock, deadline, bell);
    }
}

void Clock::ring(Bell& bell)
{
    std::scoped_lock lock(mutex_);
    bell.rung_ = true;
    wake_sleepers(&bell);
}

void Clock::stop()
{
    std::scoped_lock lock(mutex_);
    stopping_ = true;
    wake_sleepers(nullptr);
}

std::int64_t SystemClock::unix_millis() const
{
    auto now = std::chrono::system_clock::now().time_since_epoch();
    return std::chrono::floor<Milliseconds>(now).count();
}

Milliseconds SystemClock::uptime() const
{
    timespec now;
    clock_gettime(CLOCK_BOOTTIME, &now);
    return std::chrono::floor<Milliseconds>(Seconds(now.tv_sec) + std::chrono::nanoseconds(now.tv_nsec));
}

void SystemClock::sleep(std::unique_lock<std::mutex>& lock, Milliseconds deadline, const Bell& bell)
{
    auto sleeper = sleepers_.emplace(sleepers_.end());
    sleeper->bell = &bell;
    sleeper->alarm.wait_for(lock, deadline - uptime());
    sleepers_.erase(sleeper);
}

void SystemClock::wake_sleepers(const Bell* bell)
{
    for (auto& sleeper : sleepers_)
        if (!bell || sleeper.bell == bell)
            sleeper.alarm.notify_one();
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
    wake_sleepers(nullptr);
}

void ManualClock::set_by(Milliseconds difference)
{
    std::scoped_lock lock(mutex_);
    start_ += difference.count();
}

void ManualClock::await_sleepers(int count)
{
    std::unique_lock lock(mutex_);
    fell_asleep_.wait(lock, [&] { return sleepers_ >= count; });
}

void ManualClock::sleep(std::unique_lock<std::mutex>& lock, Milliseconds deadline, const Bell&)
{
    // The time may have moved between the caller's look at it and this lock.
    if (passed_ >= deadline)
        return;
    ++sleepers_;
    fell_asleep_.notify_all();
    changed_.wait(lock, [&, round = round_] { return round_ != round; });
}

void ManualClock::wake_sleepers(const Bell*)
{
    sleepers_ = 0;
    ++round_;
    changed_.notify_all();
}

}
