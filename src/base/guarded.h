// A value that can only be touched while its lock is held.
#pragma once

#include <mutex>
#include <utility>

namespace pexlo {

// Hold the lock for a copy or a small update: never across a request, a wait or an emitted event, and never
// two at once.
template <class T>
class Guarded {
public:
    Guarded() = default;
    explicit Guarded(T value) : value_(std::move(value)) {}

    class Held {
    public:
        T* operator->() { return value_; }
        T& operator*() { return *value_; }

    private:
        friend class Guarded;
        Held(std::mutex& mutex, T* value) : lock_(mutex), value_(value) {}
        std::unique_lock<std::mutex> lock_;
        T* value_;
    };

    [[nodiscard]] Held lock() { return Held(mutex_, &value_); }

    T copy() const
    {
        std::scoped_lock lock(mutex_);
        return value_;
    }
    void set(T value)
    {
        // The old value is destroyed after the lock is released.
        std::scoped_lock lock(mutex_);
        std::swap(value_, value);
    }
    T exchange(T value)
    {
        std::scoped_lock lock(mutex_);
        return std::exchange(value_, std::move(value));
    }
    // Runs `update` on the value and gives its result.
    template <class Update>
    auto with(Update&& update)
    {
        std::scoped_lock lock(mutex_);
        return std::forward<Update>(update)(value_);
    }

private:
    mutable std::mutex mutex_;
    T value_{};
};

}
