// Looking at files of the PC by their Windows paths. Whatever cannot be read counts as not there.
#pragma once

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/drives.h"

namespace pexlo {

bool is_folder(const Drives& drives, std::string_view path); // links are followed
bool is_file(const Drives& drives, std::string_view path);
std::vector<std::string> names_in(const Drives& drives, std::string_view folder);
std::optional<std::string> read_file(const Drives& drives, std::string_view path, std::size_t limit);

// For the small text files that tell what a folder holds: UTF-8, 4096 bytes at most.
std::optional<std::string> read_small_text(const Drives& drives, std::string_view path);

}
