#include "autofill/fill.h"

#include <algorithm>
#include <functional>

#include <fmt/format.h>

#include "autofill/sites.h"
#include "base/characters.h"
#include "base/text.h"
#include "platform/accessibility.h"
#include "platform/desktop.h"
#include "platform/input.h"
#include "platform/screens.h"

namespace pexlo {

namespace {

constexpr auto not_taken = "The page would not take it.";
constexpr auto not_in_front = "Another window came to the front, so nothing more was typed.";
constexpr std::size_t most_fields = 200;
constexpr int farthest_name_field = 399; // pixels above the password's

// A tab would carry the password's rest into another field, a line end would send the form.
Result<> check_typable(const Login& login)
{
    for (std::string_view text : {std::string_view(login.username), login.password.reveal()})
        for (std::size_t position = 0; position < text.size();)
            if (is_control(next_char(text, position)))
                return said(not_taken);
    return {};
}

// The keyboard, for as long as one window is in front.
class Keyboard {
public:
    // Asked before every key.
    using InPlace = std::function<bool()>;

    Keyboard(const Platform& system, Clock& clock, std::uint64_t window)
        : system_(system), clock_(clock), window_(window)
    {}

    // The program in front, if it is that window's.
    std::optional<FrontWindow> front() const
    {
        auto front = system_.desktop->front_window();
        return front && front->id == window_ ? front : std::nullopt;
    }

    Result<> bring_to_front(std::string_view name)
    {
        auto windows = system_.screens->windows();
        if (std::ranges::find(windows, window_, &ScreenWindow::handle) == windows.end())
            return said(fmt::format("{} is gone.", name));
        system_.desktop->bring_to_front(window_);
        if (!TRY(await([&] { return front().has_value(); })))
            return said(fmt::format("{} would not come to the front. Click on it and try again.", name));
        return {};
    }

    Result<> pause(int milliseconds)
    {
        if (!clock_.wait(Milliseconds(milliseconds)))
            return said("Pexlo is closing, so nothing more was typed.");
        return {};
    }

    // Gives another program a moment and a half.
    Result<bool> await(const std::function<bool()>& happened)
    {
        for (int tries = 0; tries < 25; ++tries) {
            if (happened())
                return true;
            TRY(pause(60));
        }
        return false;
    }

    Result<> press(const std::function<bool(Typist&)>& keys, const InPlace& in_place = {})
    {
        if (!typist_)
            typist_ = system_.input->begin_typing(window_);
        for (int tries = 0; typist_ && tries < 20; ++tries) {
            // The slow question first, so that the answer to the other is fresh.
            bool placed = !in_place || in_place();
            if (!front())
                return said(not_in_front);
            if (!placed)
                return said(not_taken);
            if (keys(*typist_))
                return {};
            TRY(pause(100)); // such as for Alt+Tab, which may bring another window to the front
        }
        return said("The system would not let Pexlo type.");
    }

    // In the place of what the field holds.
    Result<> type(std::string_view text, const InPlace& in_place = {})
    {
        TRY(press(&Typist::select_all, in_place));
        TRY(pause(40));
        for (std::size_t position = 0; position < text.size();) {
            TRY(press([c = next_char(text, position)](Typist& typist) { return typist.type(c); }, in_place));
            TRY(pause(7));
        }
        return {};
    }

private:
    const Platform& system_;
    Clock& clock_;
    const std::uint64_t window_;
    std::unique_ptr<Typist> typist_;
};

struct LoginFields {
    std::optional<PageElement> name;
    PageElement password;
};

class BrowserFill {
public:
    BrowserFill(Keyboard& keyboard, BrowserView& view, std::string_view host)
        : keyboard_(keyboard), view_(view), host_(host)
    {}

    Result<> fill(const Login& login)
    {
        auto address = view_.address();
        if (!address || !url_site_host(*address))
            return said("The page could not be read, so nothing was filled in.");
        if (!shows_site())
            return said("The page changed, so nothing was filled in.");
        if (view_.address_bar_has_focus())
            return said("Click the user name field on the page first, then press Fill in.");
        return find_login_fields() ? fill_fields(login) : fill_from_focus(login);
    }

private:
    bool is_of_site(const std::string& address) const
    {
        auto host = url_site_host(address);
        return host && sites_match(*host, host_);
    }
    bool shows_site()
    {
        auto bar = view_.address(), page = view_.page_address();
        return bar && is_of_site(*bar) && (!page || page->empty() || is_of_site(*page));
    }
    // A page may embed anybody's frames, and those may ask for a login too.
    bool is_in_site(const PageElement& field)
    {
        return is_of_site(view_.page_address_around(field).value_or(""));
    }

    // The first password field that shows, and the text field right above it.
    std::optional<LoginFields> find_login_fields()
    {
        std::optional<PageElement> previous;
        for (auto& field : view_.fields(most_fields).value_or(std::vector<PageElement>{})) {
            if (!field.shown || !is_in_site(field))
                continue;
            if (field.kind == PageElement::Kind::PasswordField) {
                auto distance = previous ? std::int64_t{field.top} - previous->top : -1;
                return LoginFields{distance >= 0 && distance <= farthest_name_field ? previous : std::nullopt,
                                   field};
            }
            previous = field;
        }
        return std::nullopt;
    }

    Result<> type_into(const PageElement& element, std::string_view text)
    {
        // A page that has just left still names its field for a while, but the browser's own bar has changed.
        // What stands behind a "?" or "#" a page may also change while it stays.
        auto place = [&] {
            auto address = view_.address().value_or("");
            return std::pair(url_site_host(address), url_path(address));
        };
        return keyboard_.type(
            text, [&, begun_at = place()] { return view_.has_focus(element) && place() == begun_at; });
    }

    Result<> set_field_text(const PageElement& field, std::string_view text)
    {
        // A browser that is asked comes to the front by itself, over the window that the person has gone to.
        if (!keyboard_.front())
            return said(not_in_front);
        if (!view_.ask_for_focus(field) || !keyboard_.front())
            return said(not_taken);
        TRY(keyboard_.pause(60));
        if (!TRY(keyboard_.await([&] { return view_.has_focus(field); })))
            return said(not_taken);
        return type_into(field, text);
    }

    Result<> fill_fields(const Login& login)
    {
        // Searching a large page takes long enough for it to change.
        auto fields = find_login_fields();
        if (!fields)
            return said("There is no password field on the page.");
        if (!shows_site())
            return said("The page changed, so nothing was filled in.");
        if (fields->name) {
            TRY(set_field_text(*fields->name, login.username));
            TRY(keyboard_.pause(80));
        }
        if (!shows_site())
            return said("The page changed, so the password was not filled in.");
        return set_field_text(fields->password, login.password.reveal());
    }

    // A page that shows no password field: the person has clicked where the name goes.
    Result<> fill_from_focus(const Login& login)
    {
        auto first = view_.focused();
        if (!first || first->kind == PageElement::Kind::Other || !is_in_site(*first))
            return said(not_taken);
        TRY(type_into(*first, login.username));
        TRY(keyboard_.pause(80));
        constexpr auto changed = "The page changed, so the password was not typed.";
        if (!keyboard_.front() || !shows_site())
            return said(changed);

        TRY(keyboard_.press(&Typist::press_tab));
        TRY(keyboard_.pause(120));
        // Behind a page's last field the Tab leads to the browser's own controls.
        bool moved = TRY(keyboard_.await([&] { return !view_.has_focus(*first); }));
        auto next = moved ? view_.focused() : std::nullopt;
        // Where the password is asked on a page of its own, a button comes next: a space would press it.
        if (!next || next->kind == PageElement::Kind::Other || !is_in_site(*next))
            return said(not_taken);
        if (!shows_site())
            return said(changed);
        return type_into(*next, login.password.reveal());
    }

    Keyboard& keyboard_;
    BrowserView& view_;
    const std::string_view host_;
};

}

Result<> fill_browser_login(const Platform& system, Clock& clock, std::uint64_t window, std::string_view host,
                            const Login& login)
{
    TRY(check_typable(login));
    if (!system.accessibility->available())
        return said("The system would not let Pexlo look at the page.");
    Keyboard keyboard(system, clock, window);
    TRY(keyboard.bring_to_front("The browser window"));
    TRY(keyboard.pause(150));

    // The browser learns a moment later than the desktop that it is in front.
    std::unique_ptr<BrowserView> view;
    for (auto end = clock.uptime() + Milliseconds(1500); !view && clock.uptime() < end;) {
        if (auto front = keyboard.front(); front && front->process)
            view = system.accessibility->front_window_of(*front->process);
        if (!view)
            TRY(keyboard.pause(60));
    }
    if (!keyboard.front())
        return said(not_in_front);
    if (!view)
        return said("The page could not be read, so nothing was filled in.");
    return BrowserFill(keyboard, *view, host).fill(login);
}

Result<> fill_steam_login(const Platform& system, Clock& clock, std::uint64_t window, const Login& login,
                          bool submit)
{
    TRY(check_typable(login));
    Keyboard keyboard(system, clock, window);
    auto in_front_after = [&](int milliseconds, const char* otherwise) -> Result<> {
        TRY(keyboard.pause(milliseconds));
        if (!keyboard.front())
            return said(otherwise);
        return {};
    };
    constexpr auto no_password = "Another window came to the front, so the password was not typed.";

    TRY(keyboard.bring_to_front("Steam's sign-in window"));
    TRY(in_front_after(350, "Another window came to the front, so nothing was typed."));
    TRY(keyboard.type(login.username));
    TRY(in_front_after(80, no_password));
    TRY(keyboard.press(&Typist::press_tab));
    TRY(in_front_after(120, no_password));
    TRY(keyboard.type(login.password.reveal()));
    if (!submit)
        return {};
    TRY(in_front_after(120, "Another window came to the front, so the sign-in was not sent."));
    return keyboard.press(&Typist::press_enter);
}

}
