// Keys and pointer through the X server's test extension.
#include "platform/input.h"

#include <algorithm>
#include <set>

#include <xcb/xtest.h>

#include "base/guarded.h"
#include "base/text.h"
#include "platform/linux/services.h"
#include "platform/linux/typist.h"
#include "platform/linux/x_server.h"

namespace pexlo {

namespace {

// Keys whose numbers follow each other, with the first one's: the kernel's number and 8.
// clang-format off
constexpr std::pair<int, std::string_view> key_rows[] = {
    {9, "Escape Digit1 Digit2 Digit3 Digit4 Digit5 Digit6 Digit7 Digit8 Digit9 Digit0 Minus Equal Backspace"},
    {23, "Tab KeyQ KeyW KeyE KeyR KeyT KeyY KeyU KeyI KeyO KeyP BracketLeft BracketRight Enter"},
    {37, "ControlLeft KeyA KeyS KeyD KeyF KeyG KeyH KeyJ KeyK KeyL Semicolon Quote Backquote"},
    {50, "ShiftLeft Backslash KeyZ KeyX KeyC KeyV KeyB KeyN KeyM Comma Period Slash ShiftRight"},
    {63, "NumpadMultiply AltLeft Space CapsLock F1 F2 F3 F4 F5 F6 F7 F8 F9 F10 NumLock ScrollLock"},
    {79, "Numpad7 Numpad8 Numpad9 NumpadSubtract Numpad4 Numpad5 Numpad6 NumpadAdd"},
    {87, "Numpad1 Numpad2 Numpad3 Numpad0 NumpadDecimal"},
    {94, "IntlBackslash F11 F12 IntlRo"},
    {100, "Convert KanaMode NonConvert"},
    {104, "NumpadEnter ControlRight NumpadDivide PrintScreen AltRight"},
    {110, "Home ArrowUp PageUp ArrowLeft ArrowRight End ArrowDown PageDown Insert Delete"},
    {121, "AudioVolumeMute AudioVolumeDown AudioVolumeUp"},
    {125, "NumpadEqual"},
    {127, "Pause"},
    {129, "NumpadComma Lang1 Lang2 IntlYen MetaLeft MetaRight ContextMenu"},
    {166, "BrowserBack BrowserForward"},
    {171, "MediaTrackNext MediaPlayPause MediaTrackPrevious MediaStop"},
    {191, "F13 F14 F15 F16 F17 F18 F19 F20 F21 F22 F23 F24"},
};
// clang-format on

std::optional<std::uint8_t> key_named(std::string_view code)
{
    for (auto [first, row] : key_rows) {
        auto names = split(row, ' ');
        if (auto name = std::ranges::find(names, code); name != names.end())
            return static_cast<std::uint8_t>(first + (name - names.begin()));
    }
    return std::nullopt;
}

class LinuxInput final : public Input {
public:
    ~LinuxInput() override { release_all(); }

    std::unique_ptr<Typist> begin_typing(std::uint64_t window) override { return linux_typist(window); }

    void set_key(std::string_view code, bool down) override
    {
        if (auto key = key_named(code))
            set(XCB_KEY_PRESS, XCB_KEY_RELEASE, *key, down);
    }

    void set_button(Button button, bool down) override
    {
        set(XCB_BUTTON_PRESS, XCB_BUTTON_RELEASE, static_cast<std::uint8_t>(static_cast<int>(button) + 1),
            down);
    }

    void release_all() override
    {
        for (auto [release, detail] : held_.exchange({}))
            send(release, detail);
    }

    void move_pointer_to(int x, int y) override { send(XCB_MOTION_NOTIFY, 0, x, y); }
    void move_pointer_by(int right, int down) override { send(XCB_MOTION_NOTIFY, 1, right, down); }

    // Each notch is a click of one of four buttons.
    void turn_wheel(int right, int down) override
    {
        auto turn = [this](int notches, std::uint8_t back, std::uint8_t forth) {
            for (int left = std::abs(std::clamp(notches, -100, 100)); left > 0; --left) {
                send(XCB_BUTTON_PRESS, notches < 0 ? back : forth);
                send(XCB_BUTTON_RELEASE, notches < 0 ? back : forth);
            }
        };
        turn(down, 4, 5);
        turn(right, 6, 7);
    }

private:
    void set(std::uint8_t press, std::uint8_t release, std::uint8_t detail, bool down)
    {
        if (down)
            held_.lock()->insert({release, detail});
        else
            held_.lock()->erase({release, detail});
        send(down ? press : release, detail);
    }

    void send(std::uint8_t type, std::uint8_t detail, int x = 0, int y = 0)
    {
        auto held = server_.lock();
        auto& server = *held;
        if (!server || !server->works())
            server = std::make_unique<XServer>();
        if (!server->works() || !server->has(&xcb_test_id))
            return;
        send_device_event(*server, type, detail, x, y);
        xcb_flush(server->connection());
        // Every client is told of changed layouts, asked or not.
        while (Owned<xcb_generic_event_t>(xcb_poll_for_event(server->connection()))) {
        }
    }

    Guarded<std::unique_ptr<XServer>> server_;
    Guarded<std::set<std::pair<std::uint8_t, std::uint8_t>>> held_; // the event that lets go, and of what
};

}

std::shared_ptr<Input> linux_input()
{
    return std::make_shared<LinuxInput>();
}

}
