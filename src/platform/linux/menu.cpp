#include "platform/linux/menu.h"

#include <algorithm>
#include <memory>

#include <gio/gdesktopappinfo.h>

#include "base/text.h"

namespace pexlo {

namespace {

using Text = std::unique_ptr<char, decltype([](char* text) { g_free(text); })>;
using Texts = std::unique_ptr<char*, decltype([](char** texts) { g_strfreev(texts); })>;

Processes::Offered offered_by(GDesktopAppInfo* entry)
{
    const char* listed = g_desktop_app_info_get_categories(entry);
    std::string_view categories = listed ? listed : "";
    if (categories.contains("TerminalEmulator"))
        return Processes::Offered::ToOpenThings;
    if (categories.contains("Emulator"))
        return Processes::Offered::AsEmulator;
    // Games only take their invitations. Their entries may have no categories, or the one that packers write
    // where nobody chose any.
    const char* const* kinds = g_app_info_get_supported_types(G_APP_INFO(entry));
    if (!kinds || categories.empty() || categories.contains("Game"))
        return Processes::Offered::No;
    auto is_address = [](std::string_view kind) { return kind.starts_with("x-scheme-handler/"); };
    bool opens = false;
    for (; *kinds; ++kinds)
        opens = opens || categories != "Utility;" || !is_address(*kinds);
    return opens ? Processes::Offered::ToOpenThings : Processes::Offered::No;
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

// The last file that the command names: "env NAME=value program %u" and "sh -c 'program --new'" are the
// program, and "node /opt/chat/main.js" is no other program of Node's.
std::optional<Path> program_of(const char* command)
{
    char** parsed = nullptr;
    if (!command || !g_shell_parse_argv(command, nullptr, &parsed, nullptr))
        return std::nullopt;
    Texts words(parsed);
    std::optional<Path> program;
    for (auto** word = words.get(); *word; ++word) {
        std::error_code error;
        if (Text found(g_find_program_in_path(*word)); found)
            program = found.get();
        else if (**word == '/' && std::filesystem::is_regular_file(*word, error))
            program = *word;
        else if (std::string_view(*word).contains(' '))
            if (auto inner = program_of(*word))
                program = std::move(inner);
    }
    return program;
}

// Commands of many programs lie together where the shell looks for them.
bool holds_commands(const Path& folder)
{
    const char* places = g_getenv("PATH");
    return std::ranges::count(split(places ? places : "", ':'), folder.string()) > 0;
}

}

Processes::Offered Menu::offered(const Path& program)
{
    if (auto now = menu_changes(); now != changes_) {
        read();
        changes_ = std::move(now);
    }
    if (openers_.include(program))
        return Processes::Offered::ToOpenThings;
    return emulators_.include(program) ? Processes::Offered::AsEmulator : Processes::Offered::No;
}

void Menu::read()
{
    emulators_ = openers_ = {};
    auto* entries = g_app_info_get_all();
    for (auto* each = entries; each; each = each->next) {
        auto* entry = G_DESKTOP_APP_INFO(each->data);
        auto offered = offered_by(entry);
        if (offered == Processes::Offered::No)
            continue;
        if (auto command = program_of(g_app_info_get_commandline(G_APP_INFO(entry))))
            (offered == Processes::Offered::AsEmulator ? emulators_ : openers_).add(*command);
    }
    g_list_free_full(entries, g_object_unref);
}

void Menu::Programs::add(const Path& command)
{
    std::error_code error;
    auto file = std::filesystem::canonical(command, error);
    if (file.empty())
        return;
    files.insert(file);
    auto text = read_file(file, 65536).value_or("");
    bool is_script = text.starts_with("#!");
    // "/usr/bin/office" is often a script that starts "/usr/lib/office/program/writer".
    if (holds_commands(command.parent_path()) && (is_script || command.filename() != file.filename()))
        commands.emplace(std::filesystem::canonical(command.parent_path(), error).parent_path(),
                         command.filename());
    if (is_script && !holds_commands(file.parent_path()))
        scripts.emplace_back(file.parent_path(), std::move(text));
}

bool Menu::Programs::include(const Path& program) const
{
    auto is_started_by = [&](const auto& script) {
        return script.first == program.parent_path() &&
               script.second.contains('/' + program.filename().string());
    };
    bool is_at_home = program.string().starts_with(std::string(g_get_home_dir()) + '/');
    // On a disk for games, say, a folder may bear any name.
    auto is_of_command = [&](const auto& command) {
        auto place = program.string();
        return (place.starts_with(command.first.string() + '/') || place.starts_with("/opt/")) &&
               std::ranges::count(program, command.second) > 0;
    };
    return files.contains(program) || std::ranges::any_of(scripts, is_started_by) ||
           (!is_at_home && std::ranges::any_of(commands, is_of_command));
}

}
