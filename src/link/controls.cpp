/*
 * Turns a viewer's JSON records into pointer, key and gamepad input on this PC. Records come in
 * through take(), while tend() supplies the passing of time: it moves the pointer for a tilted
 * stick and carries out the switch between pointing and playing. Both ask for the preference
 * first. A press or a wheel turn must reach what the viewer is shown, but a release needs no such
 * check, so that nothing stays held.
 */
#include "link/controls.h"

#include <algorithm>
#include <cmath>

#include "base/json_members.h"

namespace pexlo {

namespace {

constexpr std::size_t back = 8, start = 9;
constexpr double dead_zone = 0.15, pixels_a_millisecond = 1.4;

std::optional<double> number_within(const json& value, double least, double most)
{
    if (!value.is_number() || value.get<double>() < least || value.get<double>() > most)
        return std::nullopt;
    return value.get<double>();
}

// Fills `to` as it reads, so after a false return it may hold part of the list; take() then drops
// it. The length must match exactly.
template <std::size_t Count>
bool read_numbers(const json& list, double least, std::array<double, Count>& to)
{
    if (!list.is_array() || list.size() != Count)
        return false;
    for (std::size_t i = 0; i < Count; ++i) {
        auto number = number_within(list[i], least, 1);
        if (!number)
            return false;
        to[i] = *number;
    }
    return true;
}

bool holds_switch(const GamepadState& pad)
{
    return pad.pressed(back) && pad.pressed(start);
}

// Slow near the middle, for aiming.
double speed_of(double axis)
{
    // Up to 0.15 the stick counts as at rest. At 0.575 it is halfway through the remainder: 0.5
    // squared is 0.25, times 1.4 gives 0.35 pixels a millisecond. Squaring loses the sign, which
    // copysign puts back.
    auto beyond = std::max(std::abs(axis) - dead_zone, 0.0) / (1 - dead_zone);
    return std::copysign(beyond * beyond * pixels_a_millisecond, axis);
}

}

Controls::Controls(Input& input, Gamepads& gamepads, const Clock& clock, std::function<bool()> may_point,
                   std::function<bool(Desktop::Aim)> reaches_shown)
    : input_(input)
    , clock_(clock)
    , may_point_(std::move(may_point))
    , reaches_shown_(std::move(reaches_shown))
    , gamepad_(gamepads.plug_in())
    , tended_at_(clock.uptime())
{}

Controls::~Controls()
{
    let_go();
}

void Controls::take(std::string_view text)
{
    follow_preference();
    if (text.size() > longest_input_record)
        return;
    auto record = read_json(text);
    auto type = text_member(record, "type").value_or("");
    // Pad records count even while pointing is not allowed, since they then go to the gamepad. One
    // that does not read falls through to take_pointing(), which has no branch for it.
    if (GamepadState state; type == "pad" && read_numbers(member(record, "buttons"), 0, state.buttons) &&
                            read_numbers(member(record, "axes"), -1, state.axes))
        take_pad(state);
    else if (allowed_)
        take_pointing(type, record);
}

void Controls::tend()
{
    follow_preference();
    auto now = clock_.uptime();
    // After a long gap the pointer moves as for 100 ms, at most 140 pixels along an axis, and does
    // not leap.
    auto passed = std::min(now - std::exchange(tended_at_, now), Milliseconds(100));
    if (switch_at_ && now >= *switch_at_) {
        switch_at_.reset();
        playing_ = !playing_;
        // A mouse button held by the pad would otherwise stay down once the pad starts playing.
        let_go();
    }
    if (!pad_points())
        return;
    std::array<int, 2> step;
    for (std::size_t axis : {0, 1}) {
        // Whole pixels are moved and the fraction is kept: 3.5 owed moves 3 and leaves 0.5 for the
        // next call. Without that, a slight tilt would never move the pointer.
        owed_[axis] += speed_of(pad_.axes[axis]) * static_cast<double>(passed.count());
        step[axis] = static_cast<int>(owed_[axis]);
        owed_[axis] -= step[axis];
    }
    if (step[0] != 0 || step[1] != 0)
        input_.move_pointer_by(step[0], step[1]);
}

void Controls::follow_preference()
{
    if (std::exchange(allowed_, may_point_()) == allowed_)
        return;
    playing_ = false;
    switch_at_.reset();
    let_go();
}

void Controls::take_pointing(const std::string& type, const json& record)
{
    const auto& down = member(record, "down");
    auto number = [&](std::string_view key, double least, double most) {
        return number_within(member(record, key), least, most);
    };
    if (type == "move") {
        // The factor is one less than the size, so that 1 lands on the last pixel: on a width of
        // 1920 that is 1919, not the first pixel beyond.
        if (auto x = number("x", 0, 1), y = number("y", 0, 1); x && y && shown)
            input_.move_pointer_to(shown->x + static_cast<int>(std::lround(*x * (shown->size.width - 1))),
                                   shown->y + static_cast<int>(std::lround(*y * (shown->size.height - 1))));
    } else if (type == "wheel") {
        if (auto x = number("x", -10, 10), y = number("y", -10, 10);
            x && y && reaches_shown_(Desktop::Aim::Click))
            input_.turn_wheel(static_cast<int>(*x), static_cast<int>(*y));
    } else if (type == "button" && down.is_boolean()) {
        if (auto button = number("button", 0, 2))
            set_button(static_cast<Input::Button>(static_cast<int>(*button)), down.get<bool>());
    } else if (type == "key" && down.is_boolean()) {
        if (auto code = text_member(record, "code");
            code && (!down.get<bool>() || reaches_shown_(Desktop::Aim::Keys)))
            input_.set_key(*code, down.get<bool>());
    }
}

void Controls::take_pad(const GamepadState& state)
{
    auto before = std::exchange(pad_, state);
    // Letting go of either button cancels the switch. The second starts when both become held, so
    // holding on after a switch does not start another.
    if (!holds_switch(state))
        switch_at_.reset();
    else if (allowed_ && !holds_switch(before))
        switch_at_ = clock_.uptime() + Seconds(1);

    if (!pad_points()) {
        if (gamepad_)
            gamepad_->set(state);
        return;
    }
    // A record carries the whole pad, so just the differences from the last one become clicks.
    for (auto [index, button] : {std::pair{0u, Input::Button::Left}, {1u, Input::Button::Right}})
        if (state.pressed(index) != before.pressed(index))
            set_button(button, state.pressed(index));
}

void Controls::set_button(Input::Button button, bool down)
{
    if (!down || reaches_shown_(Desktop::Aim::Click))
        input_.set_button(button, down);
}

void Controls::let_go()
{
    input_.release_all();
    if (gamepad_)
        gamepad_->set({});
}

}
