#include "library/play/programs.h"

#include <algorithm>

#include "base/text.h"
#include "platform/pc_path.h"

namespace pexlo {

namespace {

constexpr std::string_view helper_names[] = {
    "dxsetup.exe",       "dotnetfx.exe",         "setup.exe",
    "installer.exe",     "uninstall.exe",        "launcher_helper.exe",
    "cefsubprocess.exe", "steamwebhelper.exe",   "gameoverlayui.exe",
    "epicwebhelper.exe", "crashpad_handler.exe", "beservice.exe",
    "beservice_x64.exe", "easyanticheat.exe",    "easyanticheat_eos.exe",
    "vgc.exe",
};
constexpr std::string_view helper_words[] = {
    "crashreport", "crashhandler", "crashpad", "crashsender",   "crashdump",  "crashmonitor",
    "unins",       "redist",       "prereq",   "easyanticheat", "eosoverlay", "directx",
};

// A letter is upper-case when it has a lower-case form of its own, and the other way round.
bool is_upper_letter(std::string_view character)
{
    return to_lower(character) != character;
}
bool is_lower_letter(std::string_view character)
{
    return to_upper(character) != character;
}

}

bool is_helper_exe(std::string_view name)
{
    return std::ranges::find(helper_names, name) != std::end(helper_names) ||
           std::ranges::any_of(helper_words, [&](auto word) { return name.find(word) != name.npos; });
}

std::string program_display_name(std::string_view path)
{
    auto stem = utf8_lossy(file_stem(path));
    std::string name;
    std::string_view before;
    for (std::size_t position = std::min(stem.find_first_not_of('.'), stem.size()); position < stem.size();) {
        auto start = position;
        next_char(stem, position);
        auto character = std::string_view(stem).substr(start, position - start);
        if (character == "-" || character == "_") {
            if (!name.ends_with(' '))
                name += ' ';
        } else {
            if (is_lower_letter(before) && is_upper_letter(character))
                name += ' ';
            name += character;
        }
        before = character;
    }
    return std::string(trim(name));
}

}
