#include "platform/linux/openers.h"

#include <algorithm>
#include <fstream>
#include <memory>

#include <gio/gdesktopappinfo.h>

#include "base/text.h"

namespace pexlo {

namespace {

using Text = std::unique_ptr<char, decltype([](char* text) { g_free(text); })>;
using Texts = std::unique_ptr<char*, decltype([](char** texts) { g_strfreev(texts); })>;

bool opens_things(GDesktopAppInfo* entry)
{
    const char* listed = g_desktop_app_info_get_categories(entry);
    auto categories = split(listed ? listed : "", ';');
    if (std::ranges::count(categories, "TerminalEmulator") > 0)
        return true;
    const char* const* kinds = g_app_info_get_supported_types(G_APP_INFO(entry));
    if (!kinds || !*kinds)
        return false;
    if (!listed) // some emulators only lend their icon to their files
        return !g_desktop_app_info_get_nodisplay(entry);
    return std::ranges::none_of(categories,
                                [](auto category) { return category == "Game" || category == "Emulator"; });
}

// When entries last came or went in each place.
std::vector<std::filesystem::file_time_type> menu_changes()
{
    std::vector<Path> places = {g_get_user_data_dir()};
    for (const auto* place = g_get_system_data_dirs(); *place; ++place)
        places.emplace_back(*place);
    std::vector<std::filesystem::file_time_type> changes;
    for (const auto& place : places) {
        std::error_code missing;
        changes.push_back(std::filesystem::last_write_time(place / "applications", missing));
    }
    return changes;
}

// "env NAME=value program %u" is the program.
std::optional<Path> program_of(GDesktopAppInfo* entry)
{
    const char* command = g_app_info_get_commandline(G_APP_INFO(entry));
    char** parsed = nullptr;
    if (!command || !g_shell_parse_argv(command, nullptr, &parsed, nullptr))
        return std::nullopt;
    Texts words(parsed);
    auto** word = words.get();
    while (*word && (std::string_view(*word) == "env" || std::string_view(*word).contains('=')))
        ++word;
    Text program(*word ? g_find_program_in_path(*word) : nullptr);
    return program ? std::optional<Path>(program.get()) : std::nullopt;
}

bool is_script(const Path& program)
{
    char start[2] = {};
    std::ifstream(program, std::ios::binary).read(start, 2);
    return start[0] == '#' && start[1] == '!';
}

// Commands of many programs lie together where the shell looks for them.
bool holds_commands(const Path& folder)
{
    const char* places = g_getenv("PATH");
    return std::ranges::count(split(places ? places : "", ':'), folder.string()) > 0;
}

}

bool Openers::include(const Path& program)
{
    if (auto now = menu_changes(); now != changes_) {
        read();
        changes_ = std::move(now);
    }
    return places_.contains(program) || places_.contains(program.parent_path()) ||
           commands_.contains(program.filename());
}

void Openers::read()
{
    commands_.clear();
    places_.clear();
    auto* entries = g_app_info_get_all();
    for (auto* each = entries; each; each = each->next) {
        auto* entry = G_DESKTOP_APP_INFO(each->data);
        auto named = opens_things(entry) ? program_of(entry) : std::nullopt;
        std::error_code error;
        auto program = named ? std::filesystem::canonical(*named, error) : Path();
        if (program.empty())
            continue;
        places_.insert(program);
        // "/usr/bin/browser" is often a script that starts "/usr/lib/browser/browser".
        if (holds_commands(named->parent_path()))
            commands_.insert(named->filename());
        if (is_script(program) && !holds_commands(program.parent_path()))
            places_.insert(program.parent_path());
    }
    g_list_free_full(entries, g_object_unref);
}

}
