// JSON text and values. Records (record.h) stand on this; free values are `json`, whose keys come out sorted.
#pragma once

#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include <nlohmann/json.hpp>

namespace pexlo {

using nlohmann::json;

// A parsed text as it stood: keys in their order, each occurrence of a repeated key kept.
using ParsedJson = nlohmann::ordered_json;

struct JsonError {
    std::string reason;               // what was expected and the kind that was found, never the value itself
    std::size_t line = 0, column = 0; // where reading a text stopped, counted from 1; the column in bytes

    std::string text() const; // "missing field `slug` at line 1 column 2"
};

// Exactly one value, nested at most 127 levels deep.
std::expected<ParsedJson, JsonError> parse_json(std::string_view text);

// A free value, under the same limits; of a repeated key the last occurrence counts. A text that does not
// parse gives a discarded value (`is_discarded()`).
json read_json(std::string_view text);
json free_value(const ParsedJson& value);

// Compact.
std::string write_json(const json& value);

// Appends a text as a JSON string; bytes that are not UTF-8 become U+FFFD.
void append_json_string(std::string& out, std::string_view text);

// The way into a value: the position of a member or an element at each level, the innermost first.
using JsonPath = std::vector<std::size_t>;

// For the value at that place in a valid text.
JsonError error_at(std::string reason, std::string_view text, const JsonPath& path);

// Overwrites every text that a value holds: for arguments that carried a secret.
void wipe(ParsedJson& value);

}
