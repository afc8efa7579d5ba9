// The table of all commands, from the commands.tsv of each folder: what a command takes and who may call it.
#pragma once

#include <map>
#include <string_view>
#include <vector>

namespace pexlo {

struct CommandArgument {
    std::string_view key, type; // "force", "boolean, optional"
};

struct CommandEntry {
    std::string_view mode; // "sync", "async"
    std::vector<CommandArgument> arguments;
    std::string_view answer;
    std::vector<std::string_view> windows; // patterns of labels: "main", "chat-*"
};

const std::map<std::string_view, CommandEntry>& command_table();

// "*" matches any run of characters, the empty one included.
bool matches_label(std::string_view pattern, std::string_view label);

// Whether a page of the program in this window may call the command. Knows the shell's own commands too
// ("plugin:window|start_dragging").
bool may_call(std::string_view command, std::string_view window);

}
