#pragma once

#include <string>
#include <string_view>

namespace pexlo {

// A title as the name of a file or folder on any system, at most 60 characters. Empty when nothing of it is
// left: the caller chooses another name then.
std::string sanitize_file_name(std::string_view title);

}
