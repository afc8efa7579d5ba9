/*
 * Serves monitors and windows from one guarded State that the test edits, and draws each as an
 * area filled with the grey value. Single pictures and running captures both find their source
 * through look_at(), which tells three cases apart: pixels, none for a minimized window, and a
 * failure for a source that is not listed. It takes the lock itself, so its callers do not hold
 * it. A capture refers to the screens and must end before they do.
 */
#pragma once

#include <algorithm>
#include <map>

#include "base/guarded.h"
#include "platform/screens.h"

namespace pexlo {

// Monitors and windows that a test puts up, each in one colour.
class FakeScreens final : public Screens {
public:
    struct State {
        std::vector<ScreenMonitor> monitors = {{1, "DP-1", {0, 0, {640, 360}}, true}};
        std::vector<ScreenWindow> windows;
        std::map<std::uint64_t, Pixels> icons;
        std::uint8_t grey = 0; // of everything: another one is a change
        int captures = 0;      // that run
        bool following = false;
    };
    Guarded<State> state;

    std::vector<ScreenMonitor> monitors() override { return state.lock()->monitors; }
    std::vector<ScreenWindow> windows() override { return state.lock()->windows; }

    std::optional<Pixels> window_icon(std::uint64_t window, std::uint32_t) override
    {
        auto held = state.lock();
        auto icon = held->icons.find(window);
        return icon == held->icons.end() ? std::nullopt : std::optional(icon->second);
    }

    std::optional<Pixels> picture(CaptureSource source, PixelSize limits) override
    {
        auto seen = look_at(source);
        // A source that is gone and a minimized window both end as none here.
        return seen && *seen ? std::optional(shrink(**seen, limits, Alpha::Ignored)) : std::nullopt;
    }

    Result<std::unique_ptr<Capture>> capture(CaptureSource source) override
    {
        // Checks only that the source is listed: a minimized window passes, and its capture gives
        // nothing until it is restored.
        TRY(look_at(source));
        return std::make_unique<FakeCapture>(*this, source);
    }

private:
    class FakeCapture final : public Capture {
    public:
        FakeCapture(FakeScreens& screens, CaptureSource source) : screens_(screens), source_(source)
        {
            ++screens_.state.lock()->captures;
        }
        ~FakeCapture() override { --screens_.state.lock()->captures; }

        Result<std::optional<PixelView>> next() override
        {
            auto seen = TRY(screens_.look_at(source_));
            // last_ starts empty, so the first picture gets through; after that the test has to
            // change grey or the size to get another.
            if (!seen || seen->bytes == last_.bytes)
                return std::nullopt;
            // Kept in the member because the view is made from it and the next call compares with
            // it.
            last_ = std::move(*seen);
            return PixelView(last_);
        }
        void follow_clicks(bool on) override { screens_.state.lock()->following = on; }

    private:
        FakeScreens& screens_;
        CaptureSource source_;
        Pixels last_;
    };

    Result<std::optional<Pixels>> look_at(CaptureSource source)
    {
        auto held = state.lock();
        auto filled = [&](PixelSize size) {
            Pixels pixels(size);
            // Fills every byte of a pixel alike, so with grey at 7 each channel is 7.
            std::ranges::fill(pixels.bytes, static_cast<char>(held->grey));
            return pixels;
        };
        for (const auto& monitor : held->monitors)
            if (source == CaptureSource{CaptureSource::Kind::Monitor, monitor.handle})
                return filled(monitor.area.size);
        for (const auto& window : held->windows)
            if (source == CaptureSource{CaptureSource::Kind::Window, window.handle})
                return window.minimized ? std::nullopt : std::optional(filled(window.area.size));
        return said("It is gone.");
    }
};

}
