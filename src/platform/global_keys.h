// Keys that work wherever the keyboard is: inside a game too, also one that holds the whole keyboard.
#pragma once

#include <functional>

#include "platform/hold.h"
#include "platform/key_combo.h"

namespace pexlo {

// The functions are called on the keys' own thread, or on the one that changes the keys, and return at once:
// what takes time, and whatever takes or lets go of a key, goes to Core::run. Let go of every Hold when the
// program ends (Core::ending).
class GlobalKeys {
public:
    virtual ~GlobalKeys() = default;

    // The program in front no longer gets this combination. A press is told once, however long it lasts.
    // Fails with a sentence when somebody has it already, Pexlo included: let go of the old ones first.
    virtual Result<Hold> take(KeyCombo combo, std::function<void()> pressed) = 0;

    // Tells when the combination is held, with further modifiers too, and when no longer; the program in
    // front still gets it. Letting go of the watch while it is held tells the end.
    virtual Hold watch(KeyCombo combo, std::function<void(bool held)> changed) = 0;

    // For as long as this lives, the program in front gets every key, and none does anything here.
    virtual Hold rest() = 0;

protected:
    static auto taken_already() { return said("Another program already uses that key."); }
};

}
