// Time is given: whatever waits or looks at the time takes it from a Clock, whose waits end when the program
// stops. Tests use a ManualClock and never sleep.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <mutex>

namespace pexlo {

using Milliseconds = std::chrono::milliseconds;
using Seconds = std::chrono::seconds;
using Minutes = std::chrono::minutes;
using Hours = std::chrono::hours;

// Ends a wait early. May be rung before the wait begins; each ring ends one wait.
class Bell {
    friend class Clock;
    bool rung_ = false; // guarded by the clock's lock
};

class Clock {
public:
    enum class Woke { Time, Bell, Stopping };

    virtual ~Clock() = default;

    virtual std::int64_t unix_millis() const = 0;
    std::int64_t unix_seconds() const { return unix_millis() / 1000; }
    // Time since some fixed moment: never jumps when the PC's clock is set.
    virtual Milliseconds uptime() const = 0;

    // True when the time has passed, false when the program is stopping.
    [[nodiscard]] bool wait(Milliseconds time);
    Woke wait(Milliseconds time, Bell& bell);
    void ring(Bell& bell);

    // Ends every wait, now and later.
    void stop();
    bool stopping() const { return stopping_; }

protected:
    // Sleeps on `changed_` until something may have changed, at most until `deadline` of uptime().
    virtual void sleep(std::unique_lock<std::mutex>& lock, Milliseconds deadline) = 0;

    // Called with the lock held.
    virtual void wake_sleepers() { changed_.notify_all(); }

    mutable std::mutex mutex_;
    std::condition_variable changed_;

private:
    std::atomic<bool> stopping_ = false;
};

class SystemClock final : public Clock {
public:
    std::int64_t unix_millis() const override;
    Milliseconds uptime() const override;

private:
    void sleep(std::unique_lock<std::mutex>& lock, Milliseconds deadline) override;
};

// Stands still until a test moves it.
class ManualClock final : public Clock {
public:
    explicit ManualClock(std::int64_t unix_seconds = 1'800'000'000) : start_(unix_seconds * 1000) {}

    std::int64_t unix_millis() const override;
    Milliseconds uptime() const override;

    void advance(Milliseconds time);
    // Returns once this many threads wait on the clock: moving it earlier could pass them by.
    void await_sleepers(int count);

private:
    void sleep(std::unique_lock<std::mutex>& lock, Milliseconds deadline) override;
    void wake_sleepers() override;

    std::int64_t start_;
    Milliseconds passed_{0};
    int sleepers_ = 0; // of this round; each waking begins a new one
    int round_ = 0;
    std::condition_variable fell_asleep_;
};

}
