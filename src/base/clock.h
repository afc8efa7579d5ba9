// Time is given: whatever waits or looks at the time takes it from a Clock, whose waits end when the program
// stops. Tests use a ManualClock and never sleep.
#pragma once

#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <list>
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
    // Time since some fixed moment, the PC's sleep included: never jumps when the PC's clock is set.
    virtual Milliseconds uptime() const = 0;

    // True when the time has passed, false when the program is stopping.
    [[nodiscard]] bool wait(Milliseconds time);
    Woke wait(Milliseconds time, Bell& bell);
    void ring(Bell& bell);

    // Ends every wait, now and later.
    void stop();
    bool stopping() const { return stopping_; }

protected:
    // Sleeps until something may have changed, at most until `deadline` of uptime(). Late by as much as was
    // left of it when the PC went to sleep meanwhile.
    virtual void sleep(std::unique_lock<std::mutex>& lock, Milliseconds deadline, const Bell& bell) = 0;

    // At least those that wait for this bell; all without one. Called with the lock held.
    virtual void wake_sleepers(const Bell*) {}

    mutable std::mutex mutex_;

private:
    std::atomic<bool> stopping_ = false;
};

class SystemClock final : public Clock {
public:
    std::int64_t unix_millis() const override;
    Milliseconds uptime() const override;

private:
    void sleep(std::unique_lock<std::mutex>& lock, Milliseconds deadline, const Bell& bell) override;
    void wake_sleepers(const Bell* bell) override;

    // Each has an alarm of its own: every answer of the service rings a bell, and that is not for all.
    struct Sleeper {
        const Bell* bell = nullptr;
        std::condition_variable alarm;
    };
    std::list<Sleeper> sleepers_;
};

// Stands still until a test moves it.
class ManualClock final : public Clock {
public:
    explicit ManualClock(std::int64_t unix_seconds = 1'800'000'000) : start_(unix_seconds * 1000) {}

    std::int64_t unix_millis() const override;
    Milliseconds uptime() const override;

    void advance(Milliseconds time);
    void set_by(Milliseconds difference); // the PC's clock alone
    // Returns once this many threads wait on the clock: moving it earlier could pass them by.
    void await_sleepers(int count);

private:
    void sleep(std::unique_lock<std::mutex>& lock, Milliseconds deadline, const Bell&) override;
    void wake_sleepers(const Bell*) override;

    std::int64_t start_;
    Milliseconds passed_{0};
    int sleepers_ = 0; // of this round; each waking begins a new one
    int round_ = 0;
    std::condition_variable changed_, fell_asleep_;
};

}
