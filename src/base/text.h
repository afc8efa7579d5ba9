// Texts are UTF-8. Characters are Unicode scalar values, never bytes.
#pragma once

#include <algorithm>
#include <cstddef>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace pexlo {

// Two lower-case hexadecimal digits a byte.
std::string hex_lower(std::string_view bytes);
// The reverse, either case; none unless the whole text is pairs of digits.
std::optional<std::string> hex_decode(std::string_view text);

// For one part of a request path, a query or a page address: keeps ASCII letters, digits, '-', '.' and '_'.
std::string url_encode(std::string_view bytes);
std::string url_encode_chars(std::string_view text, std::size_t limit);

std::string base64_encode(std::string_view bytes);
std::string base64url_encode(std::string_view bytes); // without padding
std::optional<std::string> base64_decode(std::string_view text);
std::optional<std::string> base64url_decode(std::string_view text); // without padding

bool holds(const auto& texts, std::string_view text)
{
    return std::find(std::begin(texts), std::end(texts), text) != std::end(texts);
}

constexpr bool is_ascii_alphanumeric(char c)
{
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

// Letters and digits of every script, in order.
std::string keep_alphanumeric(std::string_view text);

std::string to_lower(std::string_view text); // every script, without a language's own rules
std::string to_upper(std::string_view text);
std::string ascii_lower(std::string_view text);
bool equal_ignoring_ascii_case(std::string_view a, std::string_view b);

std::string_view trim(std::string_view text); // white space of every script, at both ends
std::size_t count_chars(std::string_view text);
std::string_view first_chars(std::string_view text, std::size_t limit);
std::vector<std::string_view> split(std::string_view text, char separator);
std::vector<std::string_view> words(std::string_view text); // what white space of every script separates

bool is_utf8(std::string_view bytes);
// Each sequence that is not UTF-8 becomes one U+FFFD.
std::string utf8_lossy(std::string_view bytes);

// The next character of a valid text, moving `position` behind it.
char32_t next_char(std::string_view text, std::size_t& position);
void append_char(std::string& text, char32_t character);
std::string utf8_from_utf16(std::u16string_view text); // lone halves become U+FFFD

}
