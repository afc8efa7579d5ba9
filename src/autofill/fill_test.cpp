/*
 * Runs both fills against a fake desktop and compares one string, which holds the keys that were
 * typed, the fields they went to and the sentence of a failure. A case arranges a Scene and may
 * name keys after which something happens, such as another window coming to the front. The fake
 * input reports keys to the Scene, which writes them down and then lets that happen, so the change
 * is there before the next key is due. The clock jumps over the waits, so even the cases that run
 * out of tries end at once.
 */
#include "autofill/fill.h"

#include <gtest/gtest.h>

#include "autofill/fake_browser.h"
#include "platform/fake/fake_platform.h"

namespace pexlo {

namespace {

using enum PageElement::Kind;

constexpr ProcessId target = 7, another = 8; // and their windows

// Every wait is over at once.
class HastyClock final : public Clock {
    std::int64_t unix_millis() const override { return 0; }
    Milliseconds uptime() const override { return passed_; }
    // The deadline is a point on the scale of uptime, not a length of time. Moving uptime there is
    // what ends loops that run until a certain time, such as the search for the browser's view.
    void sleep(std::unique_lock<std::mutex>&, Milliseconds deadline, const Bell&) override
    {
        passed_ = deadline;
    }

    Milliseconds passed_{0};
};

// The callback set in the constructor keeps a pointer to this object, so a Scene must stay where
// it was made.
struct Scene : FakeDesk {
    Scene()
    {
        add_to(system);
        // A fill wants the window both listed and in front: unlisted it counts as gone, listed but
        // behind it would not come to the front.
        pc.desktop->foreground = target;
        screens->state.lock()->windows.push_back({.handle = target});
        input->on_typed = [this](const std::string& keys) {
            // The field is named only when the focus differs from that at the last key, so
            // "<all>", "m" and "e" in one field read "[name]<all>me". Steam's test never moves the
            // focus and so shows no brackets.
            if (page.focus != std::exchange(typed_into, page.focus))
                typed += "[" + page.focus + "]";
            // The keys are written down before anything happens, so a focus that moves on "<tab>"
            // is named with the key after it.
            typed += keys;
            if (typed.ends_with(trigger))
                then();
        };
    }

    // The keys are compared with the end of all that was typed, so they may span several presses:
    // "<all>p" comes true at the password's first letter, as the name begins with "<all>m". A
    // second call replaces the first.
    void after(std::string keys, std::function<void()> happening)
    {
        trigger = std::move(keys);
        then = std::move(happening);
    }
    void without_password_field()
    {
        // With no password field to find, the fill starts from the focus instead, so there has to
        // be one.
        page.fields[1].kind = TextField;
        page.focus = "name";
    }
    // Above the page's own, and of another site.
    void with_form_in_frame()
    {
        // They go first because the fill takes the first password field that it accepts, and would
        // end up here if it did not ask where a field's document came from.
        page.fields.insert(page.fields.begin(),
                           {{"frame's name", TextField, 10}, {"frame's password", PasswordField, 20}});
        // The site's name stands only in the path, so a search through the whole address would be
        // fooled, while the host is evil.example.
        for (auto field : {"frame's name", "frame's password"})
            page.frames[field] = "https://evil.example/bank.example/login";
    }
    // All that was typed, and how it ended.
    std::string told(const Result<>& result)
    {
        // An expectation that begins with a space therefore means that no key was typed.
        return result ? typed : typed + " " + result.error().message();
    }

    FakeSystem pc;
    Platform system = pc.platform();
    HastyClock clock;
    // The same page that the browser's views read, so changing it here changes their next answer.
    FakePage& page = browser->page;
    Login login{"me", Secret::copy_of("pw")};
    std::string typed, typed_into, trigger;
    // It is called after every key as long as no keys were named, and calling an empty
    // std::function would throw.
    std::function<void()> then = [] {};
};

// A plain function pointer, so the outer lambda of a case can capture nothing. Those given to
// after() may hold the Scene, which outlives the fill.
struct Case {
    void (*arrange)(Scene&);
    std::string_view told;
};

}

TEST(Fill, TypesIntoThePagesOwnFieldsAndNowhereElse)
{
    const Case cases[] = {
        {[](Scene&) {}, "[name]<all>me[password]<all>pw"},
        {[](Scene& s) { s.page.fields[1].top = 500; }, "[password]<all>pw"},
        {[](Scene& s) { s.page.fields[1].top = 99; }, "[password]<all>pw"},
        {[](Scene& s) {
             // Not shown, so it is passed over and does not come between the name and the real
             // password field either.
             s.page.fields.insert(s.page.fields.begin() + 1, {"trap", PasswordField, 150, false});
         },
         "[name]<all>me[password]<all>pw"},
        {[](Scene& s) {
             s.with_form_in_frame();
             s.page.focus = "frame's name";
         },
         "[name]<all>me[password]<all>pw"},
        {[](Scene& s) {
             // Here the fill begins at the focus, which lies in the frame, so it is refused before
             // the first key.
             s.without_password_field();
             s.with_form_in_frame();
             s.page.focus = "frame's name";
         },
         " The page would not take it."},
        {[](Scene& s) {
             s.without_password_field();
             s.with_form_in_frame();
             // The name goes into the page's own field, and the place that the Tab leads to is
             // judged afresh.
             s.after("<tab>", [&s] { s.page.focus = "frame's password"; });
         },
         "[name]<all>me<tab> The page would not take it."},
        {[](Scene& s) { s.page.address = "New tab"; },
         " The page could not be read, so nothing was filled in."},
        {[](Scene& s) { s.page.address = "evil.example"; }, " The page changed, so nothing was filled in."},
        {[](Scene& s) { s.page.came_from = "https://evil.example/"; },
         " The page changed, so nothing was filled in."},
        {[](Scene& s) { s.page.focus = "address bar"; },
         " Click the user name field on the page first, then press Fill in."},
        {[](Scene& s) { s.login.password = Secret::copy_of("p\tw"); }, " The page would not take it."},
        {[](Scene& s) { s.login.username = "me\n"; }, " The page would not take it."},
        {[](Scene& s) { s.page.hands_on["password"] = "chat"; }, "[name]<all>me The page would not take it."},
        {[](Scene& s) { s.after("<all>p", [&s] { s.page.focus = "chat"; }); },
         "[name]<all>me[password]<all>p The page would not take it."},
        {[](Scene& s) { s.after("me", [&s] { s.page.address = "evil.example"; }); },
         "[name]<all>me The page changed, so the password was not filled in."},
        {[](Scene& s) {
             s.page.address = "bank.example"; // as browsers show it, without a slash
             // Both addresses give the host bank.example and the path "/", so the place counts as
             // unchanged and the typing goes on.
             s.after("<all>m", [&s] { s.page.address = "bank.example/?name=m#typing"; });
         },
         "[name]<all>me[password]<all>pw"},
        {[](Scene& s) { s.after("<all>p", [&s] { s.pc.desktop->foreground = another; }); },
         "[name]<all>me[password]<all>p Another window came to the front, so nothing more was typed."},
        {[](Scene& s) { s.after("me", [&s] { s.pc.desktop->foreground = another; }); },
         "[name]<all>me Another window came to the front, so nothing more was typed."},
        {[](Scene& s) { s.pc.desktop->foreground = another; },
         " The browser window would not come to the front. Click on it and try again."},
        {[](Scene& s) { s.screens->state.lock()->windows.clear(); }, " The browser window is gone."},
        {[](Scene& s) {
             s.without_password_field();
             // What takes the focus is a text field here. After the Tab any field of the site will
             // do, whether it calls itself a password field or not.
             s.after("<tab>", [&s] { s.page.focus = "password"; });
         },
         "[name]<all>me<tab>[password]<all>pw"},
        {[](Scene& s) {
             s.without_password_field();
             // The fake names no focused field for the address bar, just as when the focus has
             // left the page.
             s.after("<tab>", [&s] { s.page.focus = "address bar"; });
         },
         "[name]<all>me<tab> The page would not take it."},
        {[](Scene& s) {
             s.without_password_field();
             s.page.fields[1] = {"next", Other, 200};
             s.after("<tab>", [&s] { s.page.focus = "next"; });
         },
         "[name]<all>me<tab> The page would not take it."},
        {[](Scene& s) { s.without_password_field(); }, "[name]<all>me<tab> The page would not take it."},
        {[](Scene& s) {
             s.without_password_field();
             // The change comes with the name's last letter, so it is noticed before the Tab,
             // which is missing from the expectation.
             s.after("me", [&s] { s.page.address = "evil.example"; });
         },
         "[name]<all>me The page changed, so the password was not typed."},
        {[](Scene& s) { s.page.fields.pop_back(); }, " The page would not take it."},
    };
    for (const auto& each : cases) {
        // A new Scene for each case, so that no focus, keys or page carry over.
        Scene s;
        each.arrange(s);
        EXPECT_EQ(s.told(fill_browser_login(s.system, s.clock, target, "bank.example", s.login)), each.told)
            << "case " << &each - cases;
    }
}

TEST(Fill, TypesIntoSteamOnlyWhileItIsInFront)
{
    // The first value is the keys after which another window comes to the front; "never" is never
    // typed. After "m" the check before the next letter stops the fill, after "<tab>" the one that
    // follows the pause, hence the different sentences.
    for (auto [until, submit, told] : std::vector<std::tuple<std::string, bool, std::string>>{
             {"never", true, "<all>me<tab><all>pw<enter>"},
             {"never", false, "<all>me<tab><all>pw"},
             {"m", true, "<all>m Another window came to the front, so nothing more was typed."},
             {"<tab>", true, "<all>me<tab> Another window came to the front, so the password was not typed."},
             {"pw", true,
              "<all>me<tab><all>pw Another window came to the front, so the sign-in was not sent."}}) {
        Scene s;
        s.after(until, [&s] { s.pc.desktop->foreground = another; });
        EXPECT_EQ(s.told(fill_steam_login(s.system, s.clock, target, s.login, submit)), told);
    }
}

}
