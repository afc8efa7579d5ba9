#pragma once

namespace pexlo {

// Tabs and line ends among them.
constexpr bool is_control(char32_t character)
{
    return character < 0x20 || (character >= 0x7f && character < 0xa0);
}

}
