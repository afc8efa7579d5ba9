// Game controllers that the program works, and that games take for real ones.
#pragma once

#include <array>
#include <memory>

namespace pexlo {

// In the order of a browser's standard gamepad.
struct GamepadState {
    std::array<double, 17> buttons{}; // 0 to 1
    std::array<double, 4> axes{};     // -1 to 1, right and down: the left stick, then the right one

    bool pressed(std::size_t button) const { return buttons[button] > 0.5; }
    bool operator==(const GamepadState&) const = default;
};

// Unplugged when it goes.
class Gamepad {
public:
    virtual ~Gamepad() = default;
    virtual void set(const GamepadState& state) = 0;
};

class Gamepads {
public:
    virtual ~Gamepads() = default;
    virtual bool allowed() = 0;
    virtual std::unique_ptr<Gamepad> plug_in() = 0; // null where it is not allowed
};

}
