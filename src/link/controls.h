// What a viewer does to this PC: keys, pointer, and a game controller.
#pragma once

#include <functional>

#include "base/clock.h"
#include "base/json.h"
#include "platform/desktop.h"
#include "platform/gamepads.h"
#include "platform/input.h"
#include "platform/screens.h"

namespace pexlo {

inline constexpr std::size_t longest_input_record = 512;

// For one thread. When it goes, nothing stays held.
class Controls {
public:
    // `may_point` is asked again for everything that the viewer does, `reaches_shown` for everything that
    // begins: it must not happen to a window that the viewer does not see.
    Controls(Input& input, Gamepads& gamepads, const Clock& clock, std::function<bool()> may_point,
             std::function<bool(Desktop::Aim)> reaches_shown);
    ~Controls();

    void take(std::string_view record); // what does not read is dropped
    void tend();                        // often: a stick that is held keeps moving the pointer

    bool pad_points() const { return allowed_ && !playing_; }
    bool has_gamepad() const { return gamepad_ != nullptr; }

    std::optional<ScreenArea> shown; // what the viewer's pointer moves across

private:
    void follow_preference();
    void take_pointing(const std::string& type, const json& record);
    void take_pad(const GamepadState& state);
    void set_button(Input::Button button, bool down);
    void let_go();

    Input& input_;
    const Clock& clock_;
    const std::function<bool()> may_point_;
    const std::function<bool(Desktop::Aim)> reaches_shown_;
    const std::unique_ptr<Gamepad> gamepad_;
    bool allowed_ = false, playing_ = false;
    GamepadState pad_;
    std::optional<Milliseconds> switch_at_; // while Back and Start are held
    Milliseconds tended_at_;
    std::array<double, 2> owed_{}; // parts of a pixel
};

}
