// What the desktop reads about programs: their entries, and which of them opens which kind of link.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "base/files.h"

namespace pexlo {

class Autostart;

inline constexpr std::string_view entry_name = "net.pexlo.desktop.desktop";

// One word of an entry's command line.
std::string in_quotes(const std::string& word);

// The entry of the menu and of the desktop, and the program that such a text names.
std::string menu_entry(const Path& program);
std::optional<Path> program_of_entry(std::string_view entry);

// The text of mimeapps.list with Pexlo for its own links, and without. Every other line stays.
std::string with_link_handler(std::string_view list);
std::string without_link_handler(std::string_view list);

// For another program than the running one.
std::shared_ptr<Autostart> linux_autostart(const Path& home, const Path& program);

}
