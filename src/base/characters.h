#pragma once

namespace pexlo {

// Tabs and line ends among them.
constexpr bool is_control(char32_t character)
{
    return character < 0x20 || (character >= 0x7f && character < 0xa0);
}

// Signs that nobody sees, and that turn the direction of reading for the text behind them.
constexpr bool turns_direction(char32_t character)
{
    return (character >= 0x202a && character <= 0x202e) || (character >= 0x2066 && character <= 0x2069);
}

}
