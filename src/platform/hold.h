#pragma once

#include <functional>
#include <utility>

namespace pexlo {

// Something that the system does for the program for as long as this lives: a key that is taken, a watch.
// Once it is let go, its function is not running and is never called again.
class [[nodiscard]] Hold {
public:
    Hold() = default;
    explicit Hold(std::function<void()> release) : release_(std::move(release)) {}
    Hold(Hold&& other) noexcept : release_(std::exchange(other.release_, nullptr)) {}
    Hold& operator=(Hold other) noexcept
    {
        std::swap(release_, other.release_);
        return *this;
    }
    ~Hold()
    {
        if (release_)
            release_();
    }

private:
    std::function<void()> release_;
};

}
