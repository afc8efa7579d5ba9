#include "core/commands.h"

#include <cstdlib>

#include <fmt/format.h>

#include "base/log.h"
#include "core/command_table.h"

namespace pexlo {

namespace {

[[noreturn]] void refuse_registration(std::string_view name, std::string_view reason)
{
    // A fault of the program's own code: it would fail at every start, so it fails at once.
    log_warning("command {} cannot be registered: {}", name, reason);
    std::abort();
}

}

void Commands::add_checked(std::string_view name, std::size_t argument_count,
                           std::function<Answer(const CommandCall&, const Keys&)> run)
{
    auto row = command_table().find(name);
    if (row == command_table().end())
        refuse_registration(name, "it stands in no commands.tsv");
    auto keys = row->second.keys();
    if (keys.size() != argument_count)
        refuse_registration(name, "its row names another number of keys than its function takes");
    Command command{row->second.mode == "sync" ? Mode::Sync : Mode::Async,
                    [keys, run = std::move(run)](const CommandCall& call) { return run(call, keys); }};
    if (!commands_.try_emplace(std::string(name), std::move(command)).second)
        refuse_registration(name, "it is registered twice");
}

const Commands::Command* Commands::find(std::string_view name) const
{
    auto found = commands_.find(name);
    return found == commands_.end() ? nullptr : &found->second;
}

bool find_argument(const CommandCall& call, std::string_view key, bool optional, const ParsedJson*& value,
                   std::string& reason)
{
    if (call.arguments.is_discarded()) {
        reason = fmt::format("command {} expected a value for key {} but the IPC call used a bytes payload",
                             call.command, key);
        return false;
    }
    if (call.arguments.is_object())
        for (const auto& [name, member] : call.arguments.get_ref<const ParsedJson::object_t&>())
            if (name == key)
                value = &member;
    if (value || optional)
        return true;
    reason = fmt::format("command {} missing required key {}", call.command, key);
    return false;
}

std::string argument_error(const CommandCall& call, std::string_view key, std::string_view reason)
{
    return fmt::format("invalid args `{}` for command `{}`: {}", key, call.command, reason);
}

std::shared_ptr<Channel> channel_argument(const CommandCall& call, const ParsedJson& value,
                                          std::string& reason)
{
    std::string text = value.is_string() ? value.get<std::string>() : "";
    auto channel = call.core.shell.channel(call.window, text);
    if (!channel)
        reason =
            fmt::format("invalid channel value `{}`, expected a string in the `__CHANNEL__:ID` format", text);
    return channel;
}

}
