// A source's pictures at a steady beat, in a size that video encoders take.
#pragma once

#include <atomic>
#include <functional>
#include <thread>

#include "core/core.h"
#include "platform/screens.h"

namespace pexlo {

// Upper limits.
struct CaptureOptions {
    std::uint32_t lines = 1080, rate = 30;

    bool operator==(const CaptureOptions&) const = default;
};
CaptureOptions options_of_quality(std::string_view name); // "hd30", "fhd60"…

// The same shape, never larger, with even sides.
PixelSize shared_size(PixelSize source, CaptureOptions options);

// Of the last second.
struct CaptureReport {
    std::uint32_t pictures = 0;
    std::uint32_t late_millis = 0; // the most that a beat began late
    std::uint32_t work_millis = 0; // for one picture
    std::uint32_t late_beats = 0;  // that were left out
    PixelSize size;
};

// Called on the capture's thread.
struct CaptureListener {
    // The first at once, then only when something has changed. Its size follows the source's.
    std::function<void(PixelView, std::int64_t unix_micros)> picture;
    std::function<void(const CaptureReport&)> report; // may be left out
    std::function<void()> source_gone;                // the last call
};

// Destroying it waits until the listener has been called for the last time, so the listener must not.
class CaptureThread {
public:
    CaptureThread(Clock& clock, std::unique_ptr<Capture> capture, CaptureOptions options,
                  CaptureListener listener);
    ~CaptureThread();

    void follow_clicks(bool on) { following_ = on; }

private:
    void run(Capture& capture);
    PixelView in_shared_size(PixelView picture);

    Clock& clock_;
    const CaptureOptions options_;
    const CaptureListener listener_;
    std::atomic<bool> following_ = false;
    Pixels scaled_;
    Bell stop_;
    std::jthread thread_;
};

Result<std::unique_ptr<CaptureThread>>
spawn_share_follow_thread(Core& core, CaptureSource source, CaptureOptions options, CaptureListener listener);

}
