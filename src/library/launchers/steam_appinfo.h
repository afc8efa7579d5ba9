// Steam's own memory of what each app is (appcache/appinfo.vdf): binary, large, and of a format that Steam
// changes now and then. Versions 28 and 29 are read.
#pragma once

#include <cstdint>
#include <map>
#include <set>
#include <string>
#include <string_view>

namespace pexlo {

struct AppInfoEntry {
    std::string name, type; // "Game", "DLC", "Tool"…
};

// The wanted apps that the file describes.
std::map<std::uint32_t, AppInfoEntry> read_appinfo(std::string_view bytes,
                                                   const std::set<std::uint32_t>& wanted);

}
