// What the desktop reads about programs: their entries, and which of them opens which kind of link.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/files.h"

namespace pexlo {

class Autostart;

inline constexpr std::string_view entry_name = "net.pexlo.desktop.desktop";

// An entry's command line, without the program's arguments. The settings stand in its environment:
// "NAME=value".
std::string command_line(const Path& program, const std::vector<std::string>& settings = {});

// The entry of the menu and of the desktop, and the program that such a text names.
std::string menu_entry(const Path& program);
std::optional<Path> program_of_entry(std::string_view entry);

// The text of mimeapps.list with Pexlo for its own links, and without. Every other line stays.
std::string with_link_handler(std::string_view list);
std::string without_link_handler(std::string_view list);

// For another program than the running one.
std::shared_ptr<Autostart> linux_autostart(const Path& home, const Path& program);

}
