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

void Commands::add_checked(std::string_view name, const Signature& signature,
                           std::function<Answer(const CommandCall&, const Keys&)> run)
{
    auto row = command_table().find(name);
    if (row == command_table().end())
        refuse_registration(name, "it stands in no commands.tsv");
    const auto& arguments = row->second.arguments;
    if (arguments.size() != signature.arguments.size())
        refuse_registration(name, fmt::format("its row names {} arguments, and its function takes {}",
                                              arguments.size(), signature.arguments.size()));
    Keys keys;
    for (std::size_t i = 0; i < arguments.size(); ++i) {
        const auto& [key, type] = arguments[i];
        if (type != signature.arguments[i])
            refuse_registration(name, fmt::format("its row says \"{}: {}\", and its function takes \"{}\"",
                                                  key, type, signature.arguments[i]));
        keys.push_back(key);
    }
    if (row->second.answer != signature.answer)
        refuse_registration(
            name, fmt::format("its row says that it answers \"{}\", and its function answers \"{}\"",
                              row->second.answer, signature.answer));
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
