/*
 * Judges programs by file name and folder, makes a title out of a file name, and lists the running
 * programs that a user may pick as a game. The name checks compare with fixed tables and keep
 * nothing between calls. For the list, a process's path passes the system check, the tables and a
 * look at the disk; what is left is merged by lower-case path, given a title and sorted. The
 * tables are in lower case, so names and paths must be lowered before they are compared.
 */
#include "library/play/programs.h"

#include <algorithm>
#include <map>

#include "base/text.h"
#include "platform/pc_files.h"
#include "platform/pc_path.h"
#include "platform/processes.h"
#include "platform/program_name.h"

namespace pexlo {

namespace {

// Without ".exe", as Linux calls them.
constexpr std::string_view helpers[] = {
    "dxsetup",       "dotnetfx",         "setup",
    "installer",     "uninstall",        "launcher_helper",
    "cefsubprocess", "steamwebhelper",   "gameoverlayui",
    "epicwebhelper", "crashpad_handler", "beservice",
    "beservice_x64", "easyanticheat",    "easyanticheat_eos",
    "vgc",
};
// These count anywhere in a name: "unitycrashhandler64.exe" is a helper through "crashhandler". A
// short word added here would also hit in the middle of unrelated names.
constexpr std::string_view helper_words[] = {
    "crashreport", "crashhandler", "crashhelper", "crashpad",      "crashsender", "crashdump", "crashmonitor",
    "unins",       "redist",       "prereq",      "easyanticheat", "eosoverlay",  "directx",   "wineserver",
};

constexpr std::string_view never_games[] = {
    "explorer",
    "chrome",
    "msedge",
    "firefox",
    "brave",
    "opera",
    "vivaldi",
    "code",
    "devenv",
    "discord",
    "spotify",
    "slack",
    "teams",
    "steam",
    "steam.sh",
    "steamwebhelper",
    "epicgameslauncher",
    "galaxyclient",
    "upc",
    "battle.net",
    "origin",
    "ea",
    "eadesktop",
    "obs64",
    "vlc",
    "notepad",
    "powershell",
    "cmd",
    "windowsterminal",
    "wallpaper64",
    "wallpaper32",
    "pexlo",
    "pexlo-desktop",
    "medal",
    "overwolf",
    "nvidia app",
    "chromium",
    "firefox-esr",
    "obs",
    "unrealeditor",
    "ue4editor",
};

// A game opens its settings or a picture with these, and they may hold what nobody has saved yet. Versions
// are left off.
constexpr std::string_view document_programs[] = {
    // editors
    "audacity",
    "blender",
    "code-oss",
    "codium",
    "emacs",
    "emacs-gtk",
    "emacs-lucid",
    "emacs-nox",
    "featherpad",
    "geany",
    "gedit",
    "gimp",
    "gnome-text-editor",
    "gvim",
    "inkscape",
    "kate",
    "krita",
    "kwrite",
    "l3afpad",
    "leafpad",
    "mousepad",
    "nano",
    "nvim",
    "nvim-qt",
    "pluma",
    "scite",
    "sublime_text",
    "vim",
    "vim.basic",
    "vim.gtk",
    "vim.nox",
    "vim.tiny",
    "xed",
    // file managers
    "caja",
    "dolphin",
    "konqueror",
    "krusader",
    "nautilus",
    "nemo",
    "pcmanfm",
    "pcmanfm-qt",
    "thunar",
    // office programs
    "abiword",
    "atril",
    "desktopeditors",
    "evince",
    "gnumeric",
    "libreoffice",
    "okular",
    "oosplash",
    "soffice",
    "soffice.bin",
    "thunderbird",
    "wps",
    "xreader",
};

// The system's programs that a game is made of, by how their names begin: they end "-staging", "-11.4",
// "3.11".
constexpr std::string_view game_runners[] = {
    "bash",   "busybox", "dash",   "dosbox", "dotnet", "easyrpg", "electron",  "gamescope",
    "godot",  "gzdoom",  "java",   "ksh",    "love",   "lua",     "mono",      "node",
    "openmw", "perl",    "python", "ruby",   "renpy",  "scummvm", "retroarch", "zsh",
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
    // Every place begins with a backslash, so it matches from the start of a folder's or file's
    // name, not in the middle of one.
    auto is_in = [&](std::string_view place) { return lower_path.contains(place); };
    return std::ranges::none_of(other_places, is_in) && !is_one_of(file_name(lower_path), other_programs);
}

// A letter is upper-case when it has a lower-case form of its own, and the other way round.
bool is_upper_letter(std::string_view character)
{
    // A digit, a sign or an empty text has no other form, so it is neither upper nor lower.
    return to_lower(character) != character;
}
bool is_lower_letter(std::string_view character)
{
    return to_upper(character) != character;
}

}

bool is_helper(std::string_view name)
{
    return is_one_of(name, helpers) ||
           std::ranges::any_of(helper_words, [&](auto word) { return name.find(word) != name.npos; });
}

bool is_never_game(std::string_view name)
{
    // "gimp-2.10" becomes "gimp" and "vim.gtk3" becomes "vim.gtk". For "2048" the search finds
    // nothing, npos + 1 is 0, and the empty text matches no entry. An entry that itself ends in a
    // digit, a dot or a hyphen could never match.
    auto program = name.substr(0, name.find_last_not_of("0123456789.-") + 1);
    // never_games gets the uncut name, since "obs64" and "wallpaper32" end in digits.
    // document_programs are compared exactly, so "dolphin.exe" is not the file manager "dolphin".
    return is_one_of(name, never_games) ||
           std::ranges::find(document_programs, program) != std::end(document_programs);
}

bool runs_games(std::string_view name)
{
    return std::ranges::any_of(game_runners, [&](auto runner) { return name.starts_with(runner); });
}

std::string program_display_name(std::string_view path)
{
    auto stem = utf8_lossy(file_stem(path));
    std::string name;
    std::string_view before;
    // next_char moves position, so the loop has no step of its own. Dots at the front are skipped;
    // where there is nothing but dots, min turns npos into the length and the name stays empty.
    for (std::size_t position = std::min(stem.find_first_not_of('.'), stem.size()); position < stem.size();) {
        auto start = position;
        next_char(stem, position);
        auto character = std::string_view(stem).substr(start, position - start);
        if (character == "-" || character == "_") {
            // Several separators make one space: "dark_souls__iii" is "dark souls iii". A space
            // left at either end goes with the trim below.
            if (!name.ends_with(' '))
                name += ' ';
        } else {
            // A space goes in where a capital follows a small letter: "MyCool" is parted, "HUD"
            // and "Win64" are not.
            if (is_lower_letter(before) && is_upper_letter(character))
                name += ' ';
            name += character;
        }
        // Separators are remembered too: after the "-" in "Game-Win64" the "W" adds no second
        // space.
        before = character;
    }
    return std::string(trim(name));
}

std::vector<RunningProgram> running_programs(const Platform& system)
{
    auto& processes = *system.processes;
    auto own = processes.image_path(processes.own());
    std::map<std::string, PcPath> paths; // by lower-case path: several processes of one program are one
    // The first process of a program gives the spelling that is shown, as try_emplace leaves an
    // entry that is already there. The disk is asked last, for paths that passed the other checks.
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
    // The map has them in the order of their paths, and a stable sort keeps that order between
    // equal titles.
    std::ranges::stable_sort(programs, {},
                             [](const RunningProgram& program) { return to_lower(program.name); });
    return programs;
}

}
