// Checks of names that arrive from outside, before they go into a path, a label or a key.
#pragma once

#include <optional>
#include <string_view>

#include "base/result.h"

namespace pexlo {

// The 16 bytes of a text that is_uuid_text.
std::optional<std::string> uuid_bytes(std::string_view text);
// 36 characters: hexadecimal digits with a dash at 8, 13, 18 and 23.
bool is_uuid_text(std::string_view text);

// What a page names a message or a call by: 1 to 64 letters, digits, dashes and underscores.
bool is_reference_text(std::string_view text);

// What the service names an uploaded file by: 36 hexadecimal digits and dashes.
bool is_file_id(std::string_view text);

// 3 to 24 lower-case letters, digits and underscores; anything else is rejected(400).
Result<> validate_username(std::string_view text);

// A text of 1 to `most` bytes; anything else is rejected(400).
Result<> check_arg_length(std::string_view text, std::size_t most = 200);

}
