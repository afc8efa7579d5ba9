#include "core/dispatch.h"

#include <system_error>

#include <fmt/format.h>

#include "base/log.h"
#include "core/call_number.h"
#include "core/command_table.h"

namespace pexlo {

namespace {

void reject(const PageCall& call, std::string_view text)
{
    call.reject(to_json(std::string(text)));
}

// The shell's own commands, by which a page listens to events and moves its window.
void run_shell_command(const PageCall& call, const ParsedJson& arguments)
{
    auto text = [&](std::string_view key) {
        auto found = arguments.is_object() ? arguments.find(key) : arguments.end();
        return found != arguments.end() && found->is_string() ? found->get<std::string>() : std::string();
    };
    auto operation = std::string_view(call.command).substr(call.command.find('|') + 1);
    if (operation == "listen" || operation == "unlisten") {
        call.window->set_listening(text("event"), operation == "listen");
    } else if (operation == "start_dragging") {
        call.window->start_dragging();
    } else if (operation == "toggle_maximize") {
        call.window->set_maximized(!call.window->maximized());
    } else if (operation == "start_resize_dragging") {
        auto edge = from_spelling<ResizeEdge>(text("direction"));
        if (!edge)
            return reject(call,
                          "invalid args `direction` for command `" + call.command + "`: unknown direction");
        call.window->start_resizing(*edge);
    } else if (operation == "set_webview_zoom") {
        auto value = arguments.is_object() ? arguments.find("value") : arguments.end();
        if (value == arguments.end() || !value->is_number())
            return reject(call, "invalid args `value` for command `" + call.command + "`: expected a number");
        call.window->set_zoom(value->get<double>());
    }
    call.resolve("null");
}

// What the system refuses by an exception fails this call alone: out of a thread, it would end the program.
Answer run_command(const Commands::Command& command, const CommandCall& call)
{
    try {
        return command.run(call);
    } catch (const std::system_error& refusal) {
        log_warning("{}: {}", call.command, refusal.what());
        return answer_with<void>(
            said(fmt::format("The system would not do that: {}.", refusal.code().message())));
    }
}

void answer(const PageCall& call, const Answer& answer)
{
    if (answer)
        call.resolve(*answer);
    else
        call.reject(answer.error());
}

}

Dispatch::Dispatch(const Commands& commands, std::function<Core*()> core)
    : commands_(commands), core_(std::move(core))
{}

void Dispatch::handle(PageCall call) const
{
    if (!call.own_page || !may_call(call.command, call.window->label()))
        return reject(call, fmt::format("Command {} not allowed by ACL", call.command));

    ParsedJson arguments(ParsedJson::value_t::discarded);
    if (!call.bytes) {
        // As a free value first: of a repeated key, at any depth, the last occurrence counts.
        auto parsed = read_json(call.arguments);
        if (parsed.is_discarded())
            return reject(call, fmt::format("the arguments of command {} are not valid JSON", call.command));
        arguments = ParsedJson(parsed);
        wipe(call.arguments);
    }
    if (call.command.starts_with("plugin:"))
        return run_shell_command(call, arguments);

    const auto* command = commands_.find(call.command);
    if (!command)
        return reject(call, fmt::format("Command {} not found", call.command));
    auto* core = core_();
    if (!core)
        return reject(
            call, fmt::format("state not managed for field `core` on command `{}`. You must call `.manage()` "
                              "before using this command.",
                              call.command));

    static std::atomic<std::uint64_t> calls = 0;
    auto run = [call = std::move(call), arguments = std::move(arguments), command, core,
                number = ++calls]() mutable {
        call_number = number;
        answer(call, run_command(*command, {call.command, *core, call.window, arguments}));
        // It may have held a password.
        wipe(arguments);
    };
    if (command->mode == Commands::Mode::Sync)
        run();
    else
        core->run(std::move(run));
}

}
