// Key combinations, and the texts in which they are shown and stored: "Ctrl+Shift+M".
#pragma once

#include <compare>
#include <cstdint>
#include <string>
#include <string_view>

#include "base/result.h"

namespace pexlo {

struct KeyCombo {
    enum Modifier : std::uint32_t { Alt = 1, Ctrl = 2, Shift = 4, Win = 8 };

    std::uint32_t modifiers = 0;
    std::uint32_t key = 0; // a virtual-key code: 'M', '7', 0x70 for F1
    auto operator<=>(const KeyCombo&) const = default;
};

// A key that is taken from all other programs needs a modifier, unless nobody types with it (F8, Pause).
enum class Modifiers { Required, Optional };

// In any letter case and order. Fails with a sentence that says what is wrong.
Result<KeyCombo> parse_key_combo(std::string_view text, Modifiers modifiers);
std::string combo_text(KeyCombo combo);

}
