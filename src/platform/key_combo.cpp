#include "platform/key_combo.h"

#include <algorithm>
#include <charconv>
#include <optional>

#include <fmt/format.h>

#include "base/text.h"

namespace pexlo {

namespace {

struct Named {
    std::string_view name;
    std::uint32_t value;
};

constexpr std::uint32_t numpad_0 = 0x60, numpad_9 = 0x69, f1 = 0x70, f24 = 0x87;
constexpr std::uint32_t pause = 19, print_screen = 44, scroll_lock = 145;

// clang-format off
constexpr Named named_keys[] = {
    {"Backspace", 8}, {"Tab", 9}, {"Enter", 13}, {"Pause", pause}, {"Space", 32}, {"PageUp", 33},
    {"PageDown", 34}, {"End", 35}, {"Home", 36}, {"Left", 37}, {"Up", 38}, {"Right", 39}, {"Down", 40},
    {"PrintScreen", print_screen}, {"Insert", 45}, {"Delete", 46}, {"NumpadMultiply", 106}, {"NumpadAdd", 107},
    {"NumpadSubtract", 109}, {"NumpadDecimal", 110}, {"NumpadDivide", 111}, {"ScrollLock", scroll_lock},
    {";", 186}, {"=", 187}, {",", 188}, {"-", 189}, {".", 190}, {"/", 191}, {"`", 192}, {"[", 219},
    {"\\", 220}, {"]", 221}, {"'", 222},
};
// clang-format on

// In the order in which they are written.
constexpr Named modifier_names[] = {
    {"Ctrl", KeyCombo::Ctrl}, {"Alt", KeyCombo::Alt}, {"Shift", KeyCombo::Shift}, {"Win", KeyCombo::Win}};
constexpr Named other_modifier_names[] = {{"Control", KeyCombo::Ctrl},
                                          {"Windows", KeyCombo::Win},
                                          {"Meta", KeyCombo::Win},
                                          {"Super", KeyCombo::Win}};

std::optional<std::uint32_t> look_up(const auto& table, std::string_view name)
{
    for (const auto& entry : table)
        if (equal_ignoring_ascii_case(entry.name, name))
            return entry.value;
    return std::nullopt;
}

std::optional<std::uint32_t> modifier_of(std::string_view name)
{
    auto modifier = look_up(modifier_names, name);
    return modifier ? modifier : look_up(other_modifier_names, name);
}

// The 8 of "f8".
std::optional<std::uint32_t> number_after(std::string_view prefix, std::string_view name)
{
    if (!equal_ignoring_ascii_case(name.substr(0, prefix.size()), prefix))
        return std::nullopt;
    std::uint32_t number = 0;
    auto [end, error] = std::from_chars(name.begin() + prefix.size(), name.end(), number);
    return error == std::errc() && end == name.end() ? std::optional(number) : std::nullopt;
}

std::optional<std::uint32_t> key_of(std::string_view name)
{
    if (name.size() == 1 && is_ascii_alphanumeric(name[0]))
        return static_cast<std::uint32_t>(to_upper(name)[0]);
    if (auto number = number_after("F", name); number && *number >= 1 && *number <= 24)
        return f1 + *number - 1;
    if (auto number = number_after("Numpad", name); number && *number <= 9)
        return numpad_0 + *number;
    return look_up(named_keys, name);
}

std::string key_text(std::uint32_t key)
{
    if ((key >= '0' && key <= '9') || (key >= 'A' && key <= 'Z'))
        return std::string(1, static_cast<char>(key));
    if (key >= f1 && key <= f24)
        return fmt::format("F{}", key - f1 + 1);
    if (key >= numpad_0 && key <= numpad_9)
        return fmt::format("Numpad{}", key - numpad_0);
    auto named = std::ranges::find(named_keys, key, &Named::value);
    return named != std::end(named_keys) ? std::string(named->name) : fmt::format("Key{:#x}", key);
}

bool may_stand_alone(std::uint32_t key)
{
    return (key >= f1 && key <= f24) || key == pause || key == print_screen || key == scroll_lock;
}

}

Result<KeyCombo> parse_key_combo(std::string_view text, Modifiers modifiers)
{
    KeyCombo combo;
    for (auto part : split(text, '+')) {
        part = trim(part);
        if (part.empty())
            continue;
        if (auto modifier = modifier_of(part))
            combo.modifiers |= *modifier;
        else if (combo.key)
            return said("A key combination has one key and any of Ctrl, Alt, Shift and Win.");
        else if (auto key = key_of(part))
            combo.key = *key;
        else
            return said(fmt::format("\"{}\" is not a key this can use.", part));
    }
    if (!combo.key)
        return said("Choose a key.");
    if (modifiers == Modifiers::Required && !combo.modifiers && !may_stand_alone(combo.key))
        return said("Add Ctrl, Alt or Shift: a key alone would stop working everywhere else.");
    return combo;
}

std::string combo_text(KeyCombo combo)
{
    std::string text;
    for (const auto& [name, modifier] : modifier_names)
        if (combo.modifiers & modifier)
            text += std::string(name) + "+";
    return text + key_text(combo.key);
}

}
