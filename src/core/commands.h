// Commands that the page may call. One is a plain function: its parameters are its arguments, its return type
// is its answer. Its row in commands.tsv gives keys, mode and windows, and names the types for the page:
//
//     Result<TotpCode> vault_totp(Core& core, std::string id);
//     commands.add("vault_totp", vault_totp);
//
// `Core&` and then `const WindowPtr&` (the calling window) may stand first. A `std::shared_ptr<Channel>` is a
// stream to the page. std::optional may be left off. A sync command runs on the window thread and must be
// quick; an async one runs on a thread of its own and may wait.
#pragma once

#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <tuple>
#include <type_traits>
#include <vector>

#include "base/record.h"
#include "base/result.h"
#include "core/core.h"
#include "core/row_type.h"
#include "shell/shell.h"

namespace pexlo {

// One call on its way: where arguments come from.
struct CommandCall {
    std::string_view command;
    Core& core;
    const WindowPtr& window;
    const ParsedJson& arguments; // discarded when the page sent bytes
};

// What the page gets: the JSON text of the answer, or of the failure.
using Answer = std::expected<std::string, std::string>;

class Commands {
public:
    enum class Mode { Sync, Async };
    struct Command {
        Mode mode;
        std::function<Answer(const CommandCall&)> run;
    };

    template <class Body>
    void add(std::string_view name, Body body);

    const Command* find(std::string_view name) const;

private:
    using Keys = std::vector<std::string_view>;
    // What a function takes from the page and what it answers, as its row must say.
    struct Signature {
        std::vector<std::string> arguments;
        std::string answer;
    };
    template <class Answered, class... Parameters>
    static Signature signature(Answered (*)(Parameters...));
    void add_checked(std::string_view name, const Signature& signature,
                     std::function<Answer(const CommandCall&, const Keys&)> run);

    std::map<std::string, Command, std::less<>> commands_;
};

// ---------------------------------------------------------------------------------------------------------------

// The value under a key, or null when there is none; false with the reason when the page sent bytes.
bool find_argument(const CommandCall&, std::string_view key, bool optional, const ParsedJson*& value,
                   std::string& reason);
std::string argument_error(const CommandCall&, std::string_view key, std::string_view reason);
std::shared_ptr<Channel> channel_argument(const CommandCall&, const ParsedJson& value, std::string& reason);

template <class T>
bool read_argument(const CommandCall& call, std::string_view key, T& to, std::string& failure)
{
    const ParsedJson* value = nullptr;
    std::string reason;
    if (!find_argument(call, key, is_optional<T>, value, reason)) {
        failure = argument_error(call, key, reason);
        return false;
    }
    if (!value)
        return true;
    if constexpr (std::is_same_v<T, std::shared_ptr<Channel>>) {
        to = channel_argument(call, *value, failure);
        return to != nullptr;
    } else {
        Reading reading;
        if (read_value(reading, *value, to))
            return true;
        failure = argument_error(call, key, reading.reason());
        return false;
    }
}

template <class T>
Answer answer_with(const T& value)
{
    return to_json(value);
}
template <class T>
Answer answer_with(const Result<T>& result)
{
    if (!result)
        return std::unexpected(to_json(result.error().text()));
    if constexpr (std::is_void_v<T>)
        return "null";
    else
        return to_json(*result);
}

template <class... Parameters>
struct CommandParameters {
    using Tuple = std::tuple<std::remove_cvref_t<Parameters>...>;
    template <std::size_t I>
    using At = std::tuple_element_t<I, std::tuple<Parameters..., void, void>>;
    static constexpr bool core = std::is_same_v<At<0>, Core&>;
    static constexpr bool window = std::is_same_v<At<core ? 1 : 0>, const WindowPtr&>;
};

template <class Body, class Answered, class... Parameters>
Answer run_command(const CommandCall& call, const std::vector<std::string_view>& keys, const Body& body,
                   Answered (*)(Parameters...))
{
    using These = CommandParameters<Parameters...>;
    constexpr std::size_t first = These::core + These::window;
    // Core and the window are handed on as they are; everything after them is read in its order.
    auto arguments = [&]<std::size_t... I>(std::index_sequence<I...>)
    {
        return std::tuple<std::remove_cvref_t<typename These::template At<first + I>>...>{};
    }
    (std::make_index_sequence<sizeof...(Parameters) - first>());

    std::string failure;
    bool read = std::apply(
        [&](auto&... each) {
            std::size_t key = 0;
            return (read_argument(call, keys[key++], each, failure) && ...);
        },
        arguments);
    if (!read)
        return std::unexpected(to_json(failure));

    auto invoke = [&](auto&&... each) -> Answered {
        if constexpr (These::core && These::window)
            return body(call.core, call.window, std::move(each)...);
        else if constexpr (These::core)
            return body(call.core, std::move(each)...);
        else if constexpr (These::window)
            return body(call.window, std::move(each)...);
        else
            return body(std::move(each)...);
    };
    if constexpr (std::is_void_v<Answered>) {
        std::apply(invoke, arguments);
        return "null";
    } else {
        return answer_with(std::apply(invoke, arguments));
    }
}

template <class T>
std::string argument_type()
{
    if constexpr (is_optional<T>)
        return row_type<typename T::value_type>() + ", optional";
    else
        return row_type<T>();
}

template <class Answered, class... Parameters>
Commands::Signature Commands::signature(Answered (*)(Parameters...))
{
    using These = CommandParameters<Parameters...>;
    constexpr std::size_t first = These::core + These::window;
    return [&]<std::size_t... I>(std::index_sequence<I...>)
    {
        return Signature{{argument_type<std::remove_cvref_t<typename These::template At<first + I>>>()...},
                         row_type<Answered>()};
    }
    (std::make_index_sequence<sizeof...(Parameters) - first>());
}

template <class Body>
void Commands::add(std::string_view name, Body body)
{
    auto function = +body; // a plain function, or a lambda without captures
    add_checked(name, signature(function), [function](const CommandCall& call, const Keys& keys) {
        return run_command(call, keys, function, function);
    });
}

}
