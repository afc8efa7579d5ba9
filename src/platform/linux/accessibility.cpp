// What a browser tells of its window over the accessibility bus.
#include "platform/accessibility.h"

#include <algorithm>
#include <chrono>

#include "base/guarded.h"
#include "base/text.h"
#include "platform/linux/accessibility_bus.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

using namespace atspi;

constexpr std::size_t most_controls = 2000; // of a browser's own, outside its page
constexpr std::size_t most_address_candidates = 8, most_height = 1000;
constexpr auto component = "org.a11y.atspi.Component";

bool is_document(std::optional<Role> role)
{
    return role == Role::DocumentWeb || role == Role::DocumentFrame;
}

class LinuxBrowserView final : public BrowserView {
public:
    LinuxBrowserView(Asker asker, Node window) : asker_(std::move(asker)), window_(std::move(window)) {}

    std::optional<std::string> address() override
    {
        auto address = address_bar_ ? asker_.text(*address_bar_) : std::nullopt;
        if (address && !trim(*address).empty())
            return address;
        address.reset();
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
        return document ? address_of(*document) : std::nullopt;
    }

    std::optional<std::string> page_address_around(const PageElement& element) override
    {
        // Each frame's document has a place among the elements of the one around it.
        std::optional<Node> node = node_of(element);
        for (std::size_t height = 0; node && height < most_height; ++height) {
            if (is_document(asker_.role(*node)))
                return address_of(*node);
            node = asker_.parent(*node);
        }
        return std::nullopt;
    }

    std::optional<std::vector<PageElement>> fields(std::size_t most) override
    {
        auto document = searched_ = page();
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
        // Never of another tab: it would get what is meant for the page whose fields were given.
        auto document = page();
        auto found = document && document == searched_ ? asker_.search(*document, {}, State::Focused, 1)
                                                       : std::nullopt;
        return found && !found->empty() ? describe(found->front()) : std::nullopt;
    }

    bool has_focus(const PageElement& element) override
    {
        // A page goes on naming its field while the keys go to the address bar or to another tab.
        return !own_control_has_focus() && asker_.is(window_, State::Active) && page() == searched_ &&
               asker_.is(node_of(element), State::Focused);
    }

    bool ask_for_focus(const PageElement& element) override
    {
        return value_in<gboolean>(asker_.ask(node_of(element), {component, "GrabFocus", "(b)"}), "(b)")
            .value_or(false);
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
    // What opens above the page and takes the keyboard, as a search bar does, is the window's own child.
    bool own_control_has_focus()
    {
        using std::chrono::steady_clock;
        auto parts = asker_.children(window_);
        if (!focusable_found_ || steady_clock::now() - *focusable_found_ > std::chrono::seconds(1) ||
            parts != parts_) {
            parts_ = std::move(parts);
            focusable_ = find_focusable_controls();
            focusable_found_ = steady_clock::now();
        }
        return std::ranges::any_of(asker_.states(focusable_),
                                   [](States states) { return states.have(State::Focused); });
    }

    std::vector<Node> find_focusable_controls()
    {
        std::vector<Node> found;
        std::size_t seen = 0;
        for (auto level = asker_.children(window_); !level.empty() && seen < most_controls;) {
            seen += level.size();
            auto states = asker_.states(level);
            auto roles = asker_.roles(level);
            std::vector<Node> parents;
            for (std::size_t i = 0; i < level.size(); ++i) {
                if (!states[i].have(State::Showing) || is_document(roles[i]))
                    continue;
                if (states[i].have(State::Focusable) || states[i].have(State::Focused))
                    found.push_back(level[i]);
                parents.push_back(std::move(level[i]));
            }
            level.clear();
            for (auto& children : asker_.children(parents))
                std::ranges::move(children, std::back_inserter(level));
        }
        return found;
    }

    // Looked for anew only when another one is on show. That of a tab that was left says it still shows, but
    // lies in no window.
    std::optional<Node> page()
    {
        if (document_ && asker_.is(*document_, State::Showing) && asker_.parent(*document_))
            return document_;
        document_.reset();
        visit_controls([&](const Node& node, Role role) {
            if (role == Role::DocumentWeb && asker_.is(node, State::Showing))
                document_ = node;
            return document_.has_value();
        });
        return document_;
    }

    std::optional<std::string> address_of(const Node& document)
    {
        return text_in(asker_.ask(document, {"org.a11y.atspi.Document", "GetAttributeValue", "(s)"},
                                  g_variant_new("(s)", "URI")));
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
                asker_.ask(node, {component, "GetExtents", "((iiii))"}, g_variant_new("(u)", on_screen))) {
            gint32 left = 0, width = 0, height = 0;
            g_variant_get(area.get(), "((iiii))", &left, &element.top, &width, &height);
            element.shown = width >= 1 && height >= 1;
        }
        return element;
    }

    Node node_of(const PageElement& element) const { return {window_.program, element.handle}; }

    Asker asker_;
    const Node window_;
    std::optional<Node> address_bar_, document_, searched_; // the last: the page whose fields were given
    std::vector<Node> parts_, focusable_;
    std::optional<std::chrono::steady_clock::time_point> focusable_found_;
};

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
            auto process = asker.ask({"org.freedesktop.DBus", "/org/freedesktop/DBus"},
                                     {"org.freedesktop.DBus", "GetConnectionUnixProcessID", "(u)"},
                                     g_variant_new("(s)", program.program.c_str()));
            if (value_in<guint32>(process, "(u)") != browser)
                continue;
            // By this question a program learns that it has a reader. Without one Chromium does not keep
            // track of which of its windows is in front.
            asker.ask(program, {"org.a11y.atspi.Application", "GetApplicationBusAddress", "(s)"});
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
            *bus = connect_to_bus();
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
