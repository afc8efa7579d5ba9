// AT-SPI, spoken directly over its message bus. Its client library is for one thread, hangs itself into the
// window thread's loop, and ends the program where the bus is missing.
#pragma once

#include <initializer_list>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

#include "platform/linux/session_bus.h"

namespace pexlo::atspi {

enum class Role : guint32 {
    Alert = 2,
    Dialog = 16,
    PageTabList = 38,
    PasswordText = 40,
    Entry = 79,
    DocumentFrame = 82,
    DocumentWeb = 95,
};
enum class State { Active = 1, Focusable = 11, Focused = 12, Showing = 25 };

struct States {
    guint32 bits = 0;
    bool have(State state) const { return bits >> std::to_underlying(state) & 1; }
};

struct Node {
    std::string program, path;
    bool operator==(const Node&) const = default;
};

struct ReleaseVariant {
    void operator()(GVariant* value) const { g_variant_unref(value); }
};
using Reply = std::unique_ptr<GVariant, ReleaseVariant>;

template <class T>
std::optional<T> value_in(const Reply& reply, const char* format)
{
    if (!reply)
        return std::nullopt;
    T value{};
    g_variant_get(reply.get(), format, &value);
    return value;
}
std::optional<std::string> text_in(const Reply& reply);

// Null where the bus does not run. Nothing is started for it: without it no program speaks there.
Bus connect_to_bus();

// Questions to one program. After the first that it leaves unanswered, no more are asked. What is asked of a
// node that is gone has no reply, no states and no children.
class Asker {
public:
    explicit Asker(Bus bus) : bus_(std::move(bus)) {}

    struct Question {
        const char *interface, *method, *answer_type;
    };
    Reply ask(const Node& node, const Question& question, GVariant* arguments = nullptr,
              int time_limit = quick_answer);

    std::optional<Role> role(const Node& node);
    std::optional<std::string> text(const Node& node);
    std::optional<Node> parent(const Node& node);
    std::vector<Node> children(const Node& node);
    bool is(const Node& node, State state) { return states({&node, 1}).front().have(state); }

    // Of many nodes at once: what takes long beside a game is each wait for an answer, not the answers.
    std::vector<std::optional<Role>> roles(std::span<const Node> nodes);
    std::vector<States> states(std::span<const Node> nodes);
    std::vector<std::vector<Node>> children(std::span<const Node> nodes);

    // The program searches for itself, which is twenty times as fast as asking node by node. Gives what has
    // one of the roles, if any are named, and the state.
    std::optional<std::vector<Node>> search(const Node& below, std::initializer_list<Role> roles,
                                            std::optional<State> state, std::size_t most);

private:
    static constexpr int quick_answer = 2000, search_answer = 10'000; // milliseconds

    std::vector<Reply> ask_each(std::span<const Node> nodes, const Question& question,
                                GVariant* arguments = nullptr, int time_limit = quick_answer);

    Bus bus_;
    bool hangs_ = false;
};

}
