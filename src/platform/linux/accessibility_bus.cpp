#include "platform/linux/accessibility_bus.h"

#include <cstdlib>

namespace pexlo::atspi {

namespace {

constexpr auto accessible = "org.a11y.atspi.Accessible";

std::optional<Role> role_in(const Reply& reply)
{
    return value_in<guint32>(reply, "(u)").transform([](guint32 role) { return Role{role}; });
}

States states_in(const Reply& reply)
{
    if (!reply)
        return {};
    Reply list(g_variant_get_child_value(reply.get(), 0));
    gsize count = 0;
    auto* bits = static_cast<const guint32*>(g_variant_get_fixed_array(list.get(), &count, 4));
    return {count > 0 ? bits[0] : 0};
}

std::vector<Node> nodes_in(const Reply& reply)
{
    std::vector<Node> found;
    if (!reply)
        return found;
    Reply list(g_variant_get_child_value(reply.get(), 0));
    for (gsize i = 0; i < g_variant_n_children(list.get()); ++i) {
        const char *program = nullptr, *path = nullptr;
        g_variant_get_child(list.get(), i, "(&s&o)", &program, &path);
        found.push_back({program, path});
    }
    return found;
}

template <class Read>
auto read_each(std::span<const Reply> replies, Read read)
{
    std::vector<std::invoke_result_t<Read, const Reply&>> values;
    for (const auto& reply : replies)
        values.push_back(read(reply));
    return values;
}

}

std::optional<std::string> text_in(const Reply& reply)
{
    auto text = value_in<const char*>(reply, "(&s)");
    return text ? std::optional<std::string>(*text) : std::nullopt;
}

Bus connect_to_bus()
{
    if (const char* address = std::getenv("AT_SPI_BUS_ADDRESS"))
        return connect_to_message_bus(address);
    auto session = connect_to_session_bus();
    if (!session)
        return nullptr;
    auto found =
        text_in(Asker(session).ask({"org.a11y.Bus", "/org/a11y/bus"}, {"org.a11y.Bus", "GetAddress", "(s)"}));
    return found ? connect_to_message_bus(*found) : nullptr;
}

Reply Asker::ask(const Node& node, const Question& question, GVariant* arguments, int time_limit)
{
    return std::move(ask_each({&node, 1}, question, arguments, time_limit).front());
}

std::optional<Role> Asker::role(const Node& node)
{
    return roles({&node, 1}).front();
}

std::optional<std::string> Asker::text(const Node& node)
{
    return text_in(ask(node, {"org.a11y.atspi.Text", "GetText", "(s)"}, g_variant_new("(ii)", 0, -1)));
}

std::optional<Node> Asker::parent(const Node& node)
{
    auto reply = ask(node, {"org.freedesktop.DBus.Properties", "Get", "(v)"},
                     g_variant_new("(ss)", accessible, "Parent"));
    if (!reply)
        return std::nullopt;
    g_autoptr(GVariant) parent = nullptr;
    g_variant_get(reply.get(), "(v)", &parent);
    if (!g_variant_is_of_type(parent, G_VARIANT_TYPE("(so)")))
        return std::nullopt;
    const char *program = nullptr, *path = nullptr;
    g_variant_get(parent, "(&s&o)", &program, &path);
    if (std::string_view(path) == "/org/a11y/atspi/null")
        return std::nullopt;
    return Node{program, path};
}

std::vector<Node> Asker::children(const Node& node)
{
    return std::move(children({&node, 1}).front());
}

std::vector<std::optional<Role>> Asker::roles(std::span<const Node> nodes)
{
    return read_each(ask_each(nodes, {accessible, "GetRole", "(u)"}), role_in);
}

std::vector<States> Asker::states(std::span<const Node> nodes)
{
    return read_each(ask_each(nodes, {accessible, "GetState", "(au)"}), states_in);
}

std::vector<std::vector<Node>> Asker::children(std::span<const Node> nodes)
{
    return read_each(ask_each(nodes, {accessible, "GetChildren", "(a(so))"}), nodes_in);
}

std::optional<std::vector<Node>> Asker::search(const Node& below, std::initializer_list<Role> roles,
                                               std::optional<State> state, std::size_t most)
{
    constexpr int all = 1, any = 2, in_order = 1;
    gint32 state_bits[2] = {state ? 1 << static_cast<int>(*state) : 0}, role_bits[4] = {};
    for (auto role : roles)
        role_bits[std::to_underlying(role) / 32] |= 1 << std::to_underlying(role) % 32;
    auto bits = [](std::span<const gint32> words) {
        return g_variant_new_fixed_array(G_VARIANT_TYPE_INT32, words.data(), words.size(), 4);
    };
    auto* question = g_variant_new("((@aiia{ss}i@aiiasib)uib)", bits(state_bits), all, nullptr, all,
                                   bits(role_bits), roles.size() ? any : all, nullptr, all, FALSE, in_order,
                                   static_cast<gint32>(most), TRUE);
    auto reply = ask(below, {"org.a11y.atspi.Collection", "GetMatches", "(a(so))"}, question, search_answer);
    return reply ? std::optional(nodes_in(reply)) : std::nullopt;
}

std::vector<Reply> Asker::ask_each(std::span<const Node> nodes, const Question& question, GVariant* arguments,
                                   int time_limit)
{
    struct Answers {
        std::vector<Reply> replies;
        std::size_t missing = 0;
        bool late = false;
    } answers{std::vector<Reply>(nodes.size())};
    struct Place {
        Answers& answers;
        Reply& reply;
    };
    auto take = [](GObject* bus, GAsyncResult* result, gpointer data) {
        std::unique_ptr<Place> place(static_cast<Place*>(data));
        g_autoptr(GError) error = nullptr;
        place->reply.reset(g_dbus_connection_call_finish(G_DBUS_CONNECTION(bus), result, &error));
        place->answers.late |= g_error_matches(error, G_IO_ERROR, G_IO_ERROR_TIMED_OUT);
        --place->answers.missing;
    };

    Reply owned_arguments(arguments ? g_variant_ref_sink(arguments) : nullptr);
    auto* context = g_main_context_new(); // so that this thread takes the answers, and no other
    g_main_context_push_thread_default(context);
    for (std::size_t i = 0; i < nodes.size() && !hangs_; ++i) {
        if (!g_dbus_is_name(nodes[i].program.c_str()))
            continue;
        ++answers.missing;
        g_dbus_connection_call(bus_.get(), nodes[i].program.c_str(), nodes[i].path.c_str(),
                               question.interface, question.method, arguments,
                               G_VARIANT_TYPE(question.answer_type), G_DBUS_CALL_FLAGS_NO_AUTO_START,
                               time_limit, nullptr, take, new Place{answers, answers.replies[i]});
    }
    while (answers.missing > 0)
        g_main_context_iteration(context, true);
    g_main_context_pop_thread_default(context);
    g_main_context_unref(context);
    hangs_ |= answers.late;
    return std::move(answers.replies);
}

}
