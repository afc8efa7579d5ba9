// Steam's text format: "key" "value" pairs and "key" { … } sections.
#pragma once

#include <charconv>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/text.h"

namespace pexlo {

struct VdfEntry;

// A text or a section. Keys may repeat and keep their order.
struct VdfValue {
    std::string text;
    std::vector<VdfEntry> entries;
    bool is_section = false;
};

struct VdfEntry {
    std::string key;
    VdfValue value;
};

// The section that holds a file's topmost entries; none for a text that is not whole.
std::optional<VdfValue> parse_vdf(std::string_view text);

// The first entry under a key, whatever its case; none in a text. Takes none itself, so that look-ups can be
// chained.
const VdfValue* find_entry(const VdfValue* value, std::string_view key);
std::optional<std::string_view> text_entry(const VdfValue* value, std::string_view key);

// A whole decimal number with nothing but white space around it, when it fits.
template <class Number>
std::optional<Number> whole_number(std::string_view text)
{
    text = trim(text);
    if (text.starts_with('+') && !text.starts_with("+-"))
        text.remove_prefix(1);
    Number number{};
    auto [end, error] = std::from_chars(text.data(), text.data() + text.size(), number);
    return error == std::errc() && end == text.data() + text.size() ? std::optional(number) : std::nullopt;
}

template <class Number>
std::optional<Number> number_entry(const VdfValue* value, std::string_view key)
{
    auto text = text_entry(value, key);
    return text ? whole_number<Number>(*text) : std::nullopt;
}

}
