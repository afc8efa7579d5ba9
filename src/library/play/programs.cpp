#include "library/play/programs.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "platform/pc_files.h"
#include "platform/pc_path.h"
#include "platform/processes.h"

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

// Programs that people have open and nobody would pick as a game.
constexpr std::string_view other_places[] = {
    "\\windowsapps\\microsoft.", "\\common files\\",     "\\microsoft\\edge",
    "\\google\\chrome",          "\\mozilla firefox",    "\\programdata\\microsoft",
    "\\windows defender",        "\\nvidia corporation", "\\amd\\",
    "\\steamwebhelper",          "\\crashhandler",
};
constexpr std::string_view other_programs[] = {"svchost", "conhost", "explorer",   "dllhost",  "msedge",
                                               "chrome",  "firefox", "searchhost", "taskhostw"};

bool could_be_game(std::string_view lower_path)
{
    auto is_in = [&](std::string_view place) { return lower_path.contains(place); };
    auto name = file_name(lower_path);
    if (name.ends_with(".exe"))
        name.remove_suffix(4);
    return std::ranges::none_of(other_places, is_in) &&
           std::ranges::find(other_programs, name) == std::end(other_programs);
}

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

std::vector<RunningProgram> running_programs(const Platform& system)
{
    auto& processes = *system.processes;
    auto own = processes.image_path(processes.own());
    std::map<std::string, PcPath> paths; // by lower-case path: several processes of one program are one
    for (const auto& process : processes.list()) {
        auto path = processes.image_path(process.pid);
        if (!path || path == own || processes.is_system_program(*path))
            continue;
        // A program in a sandbox has a path that leads nowhere out here.
        if (auto lower = to_lower(utf8_lossy(*path)); could_be_game(lower) && is_file(*system.drives, *path))
            paths.try_emplace(std::move(lower), std::move(*path));
    }

    std::vector<RunningProgram> programs;
    for (const auto& [lower, path] : paths)
        programs.push_back({std::string(file_name(path)), program_display_name(path), path});
    std::ranges::stable_sort(programs, {},
                             [](const RunningProgram& program) { return to_lower(program.name); });
    return programs;
}

}
