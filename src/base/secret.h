// Passwords, keys and recovery texts: wiped when they go, never logged, compared in constant time.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace pexlo {

using Bytes = std::string; // raw bytes; texts and bytes travel alike

// Overwrites the bytes in a way that the compiler cannot leave out.
void wipe(void* data, std::size_t size);
void wipe(std::string& text);

bool equal_in_constant_time(std::string_view a, std::string_view b);

class Secret {
public:
    Secret() = default;
    // Takes the bytes over and wipes the place that they came from.
    explicit Secret(std::string&& text);
    static Secret copy_of(std::string_view text) { return Secret(std::string(text)); }

    Secret(Secret&& other) noexcept;
    Secret& operator=(Secret&& other) noexcept;
    Secret(const Secret&) = delete;
    Secret& operator=(const Secret&) = delete;
    ~Secret() { wipe(text_); }

    Secret copy() const { return copy_of(text_); }

    // The bytes in the clear, for the one call that needs them.
    std::string_view reveal() const { return text_; }
    std::size_t size() const { return text_.size(); }
    bool empty() const { return text_.empty(); }

    bool operator==(const Secret& other) const { return equal_in_constant_time(text_, other.text_); }

private:
    std::string text_;
};

}
