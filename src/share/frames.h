// What the page gets on a share's channel "frames"; docs/sharing.md has the layouts.
#pragma once

#include <array>

#include "base/guarded.h"
#include "share/capture_thread.h"

namespace pexlo {

std::string report_message(const CaptureReport& report);

// Raw pictures are too large for a channel. They lie in four slots in turn, the page gets a notice of each
// and fetches it from the scheme "ipc".
class FrameSlots {
public:
    // Only who knows the word can fetch.
    explicit FrameSlots(std::string_view word) : path_("/share/" + std::string(word) + "/") {}

    std::string description(PixelSize size) const; // JSON: the first message
    // From one thread. Gives the notice.
    std::string write(PixelView picture, std::int64_t unix_micros);
    std::optional<std::string> read(std::string_view path);

private:
    const std::string path_;
    Guarded<std::array<std::string, 4>> slots_;
    std::string spare_; // filled beside the slots, so that nobody fetches half a picture
    std::uint32_t sequence_ = 0;
};

}
