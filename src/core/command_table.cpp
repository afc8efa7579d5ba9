/*
 * Decides which window may call which command. The app's commands come from a text of
 * tab-separated lines, parsed once at the first use; the shell's own are listed here. may_call
 * looks a command up in the first, then in the second, and compares the window's label with the
 * patterns found there. The table's keys are views into that text, which lives as long as the
 * program.
 */
#include "core/command_table.h"

#include <algorithm>

#include "base/text.h"

namespace pexlo {

// Made from the commands.tsv files when the program is built.
extern const char* const command_table_text;

namespace {

// The shell's own commands and the windows that may use them.
const std::map<std::string_view, std::vector<std::string_view>>& shell_commands()
{
    static const std::vector<std::string_view> listeners = {"call-*",     "call-toast",    "chat-*",
                                                            "clip-toast", "main",          "message-toast",
                                                            "overlay",    "overlay-voice", "setup"};
    static const std::map<std::string_view, std::vector<std::string_view>> commands = {
        {"plugin:event|listen", listeners},
        {"plugin:event|unlisten", listeners},
        {"plugin:webview|set_webview_zoom", {"main"}},
        {"plugin:window|start_dragging",
         {"call-*", "chat-*", "main", "rate", "sdk-consent", "setup", "vault-fill"}},
        {"plugin:window|start_resize_dragging", {"call-*", "chat-*"}},
        {"plugin:window|toggle_maximize", {"main"}},
    };
    return commands;
}

// "key: string; force: boolean, optional", or "none"
std::vector<CommandArgument> read_arguments(std::string_view text)
{
    // A part without a colon is left out, so "none" gives an empty list. Only ';' separates
    // arguments: "force: boolean, optional" stays one, of the type "boolean, optional".
    std::vector<CommandArgument> arguments;
    for (auto argument : split(text, ';'))
        if (auto colon = argument.find(':'); colon != argument.npos)
            arguments.push_back({trim(argument.substr(0, colon)), trim(argument.substr(colon + 1))});
    return arguments;
}

std::map<std::string_view, CommandEntry> read_table()
{
    std::map<std::string_view, CommandEntry> table;
    for (auto line : split(command_table_text, '\n')) {
        auto columns = split(line, '\t');
        // Passes over the heading and whatever has not exactly five columns, such as an empty last
        // line.
        if (columns.size() != 5 || columns[0] == "command")
            continue;
        table[columns[0]] = {columns[1], read_arguments(columns[2]), columns[3], split(columns[4], ',')};
    }
    return table;
}

}

const std::map<std::string_view, CommandEntry>& command_table()
{
    static const auto table = read_table();
    return table;
}

bool matches_label(std::string_view pattern, std::string_view label)
{
    auto star = pattern.find('*');
    if (star == pattern.npos)
        return pattern == label;
    auto before = pattern.substr(0, star), after = pattern.substr(star + 1);
    if (!label.starts_with(before))
        return false;
    label.remove_prefix(before.size());
    // Tries every length for the star, up to the whole rest, hence `<=`. For "call-*" and "call-7"
    // the rest is "7": skipping nothing leaves "7", which does not equal "", but skipping one
    // character leaves "" and matches.
    for (std::size_t skipped = 0; skipped <= label.size(); ++skipped)
        if (matches_label(after, label.substr(skipped)))
            return true;
    return false;
}

bool may_call(std::string_view command, std::string_view window)
{
    const std::vector<std::string_view>* windows = nullptr;
    if (auto own = command_table().find(command); own != command_table().end())
        windows = &own->second.windows;
    else if (auto shell = shell_commands().find(command); shell != shell_commands().end())
        windows = &shell->second;
    // The note about an incoming call is no "call-*": it has rights of its own.
    bool by_pattern = window != "call-toast";
    // A command in neither table has no windows and is denied to all. The label is compared as it
    // is first, so "call-toast" still gets what lists it by name.
    return windows && std::ranges::any_of(*windows, [&](auto pattern) {
               return pattern == window || (by_pattern && matches_label(pattern, window));
           });
}

}
