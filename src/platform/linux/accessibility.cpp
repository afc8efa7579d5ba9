// AT-SPI, spoken directly over its message bus. Its client library is for one thread, hangs itself into the
// window thread's loop, and ends the program where the bus is missing.
#include "platform/accessibility.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>

#include <gio/gio.h>

#include "base/guarded.h"
#include "base/text.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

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

bool is_document(std::optional<Role> role)
{
    return role == Role::DocumentWeb || role == Role::DocumentFrame;
}

constexpr int quick_answer = 2000, search_answer = 10'000; // milliseconds
constexpr std::size_t most_controls = 2000;                // of a browser's own, outside its page
constexpr std::size_t most_address_candidates = 8;

constexpr auto accessible = "org.a11y.atspi.Accessible", component = "org.a11y.atspi.Component";

using Bus = std::shared_ptr<GDBusConnection>;
struct Release {
    void operator()(GVariant* value) const { g_variant_unref(value); }
};
using Reply = std::unique_ptr<GVariant, Release>;

struct Node {
    std::string program, path;
};

// Questions to one program. After the first that it leaves unanswered, no more are asked.
class Asker {
public:
    explicit Asker(Bus bus) : bus_(std::move(bus)) {}

    Reply ask(const Node& node, const char* interface, const char* method, const char* answer_type,
              GVariant* arguments = nullptr, int time_limit = quick_answer)
    {
        Reply owned_arguments(arguments ? g_variant_ref_sink(arguments) : nullptr);
        if (hangs_ || !g_dbus_is_name(node.program.c_str()))
            return nullptr;
        GError* error = nullptr;
        Reply reply(g_dbus_connection_call_sync(
            bus_.get(), node.program.c_str(), node.path.c_str(), interface, method, arguments,
            G_VARIANT_TYPE(answer_type), G_DBUS_CALL_FLAGS_NO_AUTO_START, time_limit, nullptr, &error));
        hangs_ = g_error_matches(error, G_IO_ERROR, G_IO_ERROR_TIMED_OUT);
        g_clear_error(&error);
        return reply;
    }

    std::vector<Node> children(const Node& node)
    {
        return nodes(ask(node, accessible, "GetChildren", "(a(so))"));
    }

    std::optional<Role> role(const Node& node)
    {
        return single<guint32>(ask(node, accessible, "GetRole", "(u)"), "(u)").transform([](guint32 role) {
            return Role{role};
        });
    }

    // None at all of a node that is gone.
    States states(const Node& node)
    {
        auto reply = ask(node, accessible, "GetState", "(au)");
        if (!reply)
            return {};
        Reply list(g_variant_get_child_value(reply.get(), 0));
        gsize count = 0;
        auto* bits = static_cast<const guint32*>(g_variant_get_fixed_array(list.get(), &count, 4));
        return {count > 0 ? bits[0] : 0};
    }
    bool is(const Node& node, State state) { return states(node).have(state); }

    std::optional<std::string> text(const Node& node)
    {
        return text_in(ask(node, "org.a11y.atspi.Text", "GetText", "(s)", g_variant_new("(ii)", 0, -1)));
    }

    // The program searches for itself, which is twenty times as fast as asking node by node. Gives what has
    // one of the roles, if any are named, and the state.
    std::optional<std::vector<Node>> search(const Node& below, std::initializer_list<Role> roles,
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
                                       bits(role_bits), roles.size() ? any : all, nullptr, all, FALSE,
                                       in_order, static_cast<gint32>(most), TRUE);
        auto reply =
            ask(below, "org.a11y.atspi.Collection", "GetMatches", "(a(so))", question, search_answer);
        return reply ? std::optional(nodes(reply)) : std::nullopt;
    }

    template <class T>
    static std::optional<T> single(const Reply& reply, const char* format)
    {
        if (!reply)
            return std::nullopt;
        T value{};
        g_variant_get(reply.get(), format, &value);
        return value;
    }

    static std::optional<std::string> text_in(const Reply& reply)
    {
        auto text = single<const char*>(reply, "(&s)");
        return text ? std::optional<std::string>(*text) : std::nullopt;
    }

private:
    static std::vector<Node> nodes(const Reply& reply)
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

    Bus bus_;
    bool hangs_ = false;
};

class LinuxBrowserView final : public BrowserView {
public:
    LinuxBrowserView(Asker asker, Node window) : asker_(std::move(asker)), window_(std::move(window)) {}

    std::optional<std::string> address() override
    {
        std::optional<std::string> address;
        std::size_t candidates = 0;
        visit_controls([&](const Node& node, Role role) {
            if (role != Role::Entry)
                return false;
            if (auto text = asker_.text(node); text && !trim(*text).empty()) {
                address = std::move(text);
                address_bar_ = node;
            }
            return address || ++candidates == most_address_candidates;
        });
        return address;
    }

    bool address_bar_has_focus() override
    {
        return (address_bar_ || address()) && asker_.is(*address_bar_, State::Focused);
    }

    std::optional<std::string> page_address() override
    {
        auto document = page();
        if (!document)
            return std::nullopt;
        return Asker::text_in(asker_.ask(*document, "org.a11y.atspi.Document", "GetAttributeValue", "(s)",
                                         g_variant_new("(s)", "URI")));
    }

    std::optional<std::vector<PageElement>> fields(std::size_t most) override
    {
        auto document = page();
        auto found =
            document ? asker_.search(*document, {Role::Entry, Role::PasswordText}, {}, most) : std::nullopt;
        if (!found)
            return std::nullopt;
        std::vector<PageElement> fields;
        for (const auto& node : *found) {
            auto field = describe(node);
            if (!field)
                return std::nullopt;
            fields.push_back(*std::move(field));
        }
        return fields;
    }

    std::optional<PageElement> focused() override
    {
        auto document = page();
        auto found = document ? asker_.search(*document, {}, State::Focused, 1) : std::nullopt;
        return found && !found->empty() ? describe(found->front()) : std::nullopt;
    }

    bool has_focus(const PageElement& element) override
    {
        // A page goes on naming its field while the keys go to the address bar.
        return !own_control_has_focus() && asker_.is(window_, State::Active) &&
               asker_.is(node_of(element), State::Focused);
    }

    bool ask_for_focus(const PageElement& element) override
    {
        auto reply = asker_.ask(node_of(element), component, "GrabFocus", "(b)");
        return Asker::single<gboolean>(reply, "(b)").value_or(false);
    }

private:
    // The browser's own controls in their order, until `visit` says true. Nothing below a document is among
    // them, nor below a dialog: a page can put its text into both. Tabs are only many.
    template <class Visit>
    void visit_controls(Visit&& visit)
    {
        std::vector<Node> waiting = {window_};
        for (std::size_t seen = 0; !waiting.empty() && seen < most_controls; ++seen) {
            auto node = std::move(waiting.back());
            waiting.pop_back();
            auto role = asker_.role(node);
            if (!role)
                continue;
            if (visit(node, *role))
                return;
            if (is_document(role) || role == Role::Dialog || role == Role::Alert || role == Role::PageTabList)
                continue;
            auto children = asker_.children(node);
            waiting.insert(waiting.end(), children.rbegin(), children.rend());
        }
    }

    // Asked before every key. Finding the controls takes ten times as long as asking them, and few are new.
    bool own_control_has_focus()
    {
        using std::chrono::steady_clock;
        if (!focusable_found_ || steady_clock::now() - *focusable_found_ > std::chrono::seconds(1)) {
            focusable_ = find_focusable_controls();
            focusable_found_ = steady_clock::now();
        }
        return std::ranges::any_of(focusable_,
                                   [&](const Node& node) { return asker_.is(node, State::Focused); });
    }

    std::vector<Node> find_focusable_controls()
    {
        std::vector<Node> found, waiting = asker_.children(window_);
        for (std::size_t seen = 0; !waiting.empty() && seen < most_controls; ++seen) {
            auto node = std::move(waiting.back());
            waiting.pop_back();
            auto states = asker_.states(node);
            if (!states.have(State::Showing) || is_document(asker_.role(node)))
                continue;
            std::ranges::move(asker_.children(node), std::back_inserter(waiting));
            if (states.have(State::Focusable) || states.have(State::Focused))
                found.push_back(std::move(node));
        }
        return found;
    }

    std::optional<Node> page()
    {
        std::optional<Node> document;
        visit_controls([&](const Node& node, Role role) {
            if (role == Role::DocumentWeb && asker_.is(node, State::Showing))
                document = node;
            return document.has_value();
        });
        return document;
    }

    std::optional<PageElement> describe(const Node& node)
    {
        auto role = asker_.role(node);
        if (!role)
            return std::nullopt;
        using enum PageElement::Kind;
        PageElement element{node.path, role == Role::PasswordText ? PasswordField
                                       : role == Role::Entry      ? TextField
                                                                  : Other};
        constexpr guint32 on_screen = 0;
        if (auto area =
                asker_.ask(node, component, "GetExtents", "((iiii))", g_variant_new("(u)", on_screen))) {
            gint32 left = 0, width = 0, height = 0;
            g_variant_get(area.get(), "((iiii))", &left, &element.top, &width, &height);
            element.shown = width >= 1 && height >= 1;
        }
        return element;
    }

    Node node_of(const PageElement& element) const { return {window_.program, element.handle}; }

    Asker asker_;
    const Node window_;
    std::optional<Node> address_bar_;
    std::vector<Node> focusable_;
    std::optional<std::chrono::steady_clock::time_point> focusable_found_;
};

Bus connect_to(const std::string& address)
{
    constexpr auto flags = GDBusConnectionFlags(G_DBUS_CONNECTION_FLAGS_AUTHENTICATION_CLIENT |
                                                G_DBUS_CONNECTION_FLAGS_MESSAGE_BUS_CONNECTION);
    auto* connection =
        g_dbus_connection_new_for_address_sync(address.c_str(), flags, nullptr, nullptr, nullptr);
    if (!connection)
        return nullptr;
    return Bus(connection, [](GDBusConnection* connection) {
        g_dbus_connection_close_sync(connection, nullptr, nullptr);
        g_object_unref(connection);
    });
}

// Nothing is started for it: where the bus does not run, no browser speaks on it.
Bus connect_to_accessibility_bus()
{
    if (const char* address = std::getenv("AT_SPI_BUS_ADDRESS"))
        return connect_to(address);
    const char* address = std::getenv("DBUS_SESSION_BUS_ADDRESS");
    const char* runtime = std::getenv("XDG_RUNTIME_DIR");
    auto session = address   ? connect_to(address)
                   : runtime ? connect_to(std::string("unix:path=") + runtime + "/bus")
                             : nullptr;
    if (!session)
        return nullptr;
    auto reply = Asker(session).ask({"org.a11y.Bus", "/org/a11y/bus"}, "org.a11y.Bus", "GetAddress", "(s)");
    auto found = Asker::text_in(reply);
    return found ? connect_to(*found) : nullptr;
}

class LinuxAccessibility final : public Accessibility {
public:
    bool available() override { return bus() != nullptr; }

    std::unique_ptr<BrowserView> front_window_of(ProcessId browser) override
    {
        auto connection = bus();
        if (!connection)
            return nullptr;
        Asker asker(connection);
        for (const auto& program :
             asker.children({"org.a11y.atspi.Registry", "/org/a11y/atspi/accessible/root"})) {
            // The bus knows who is who: no other program is asked, so none can hold us up.
            auto process =
                asker.ask({"org.freedesktop.DBus", "/org/freedesktop/DBus"}, "org.freedesktop.DBus",
                          "GetConnectionUnixProcessID", "(u)", g_variant_new("(s)", program.program.c_str()));
            if (Asker::single<guint32>(process, "(u)") != browser)
                continue;
            // By this question a program learns that it has a reader. Without one Chromium does not keep
            // track of which of its windows is in front.
            asker.ask(program, "org.a11y.atspi.Application", "GetApplicationBusAddress", "(s)");
            for (auto& window : asker.children(program))
                if (asker.is(window, State::Active))
                    return std::make_unique<LinuxBrowserView>(asker, std::move(window));
        }
        return nullptr;
    }

private:
    // One connection for the program's whole life: Chromium does not survive every reader that leaves.
    Bus bus()
    {
        auto bus = bus_.lock();
        if (!*bus || g_dbus_connection_is_closed(bus->get()))
            *bus = connect_to_accessibility_bus();
        return *bus;
    }

    Guarded<Bus> bus_;
};

}

std::shared_ptr<Accessibility> linux_accessibility()
{
    return std::make_shared<LinuxAccessibility>();
}

}
