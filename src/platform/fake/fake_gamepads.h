/*
 * Stands in for game controllers with one optional state: plugging in fills it, set() overwrites
 * it and unplugging empties it.
 */
#pragma once

#include <optional>

#include "platform/gamepads.h"

namespace pexlo {

class FakeGamepads final : public Gamepads {
public:
    bool allowed() override { return true; }
    std::unique_ptr<Gamepad> plug_in() override { return std::make_unique<FakeGamepad>(state); }

    std::optional<GamepadState> state; // none while nothing is plugged in

private:
    struct FakeGamepad final : Gamepad {
        // emplace() without arguments gives a state with all buttons and axes at 0, so a test sees
        // the pad before the first set().
        explicit FakeGamepad(std::optional<GamepadState>& seen) : seen(seen) { seen.emplace(); }
        ~FakeGamepad() override { seen.reset(); }
        void set(const GamepadState& state) override { seen = state; }

        // Refers to the owner's field, so the owner must outlive the pad.
        std::optional<GamepadState>& seen;
    };
};

}
