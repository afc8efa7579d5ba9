// A browser with one page, and the desk around it, for tests.
#pragma once

#include <map>

#include "platform/accessibility.h"
#include "platform/fake/fake_input.h"
#include "platform/fake/fake_screens.h"
#include "platform/platform.h"

namespace pexlo {

// What the views answer from, read anew at each question, so a test may change it in the middle of
// a fill. The two fields lie 100 pixels apart, near enough for the first to count as the
// password's name field.
struct FakePage {
    std::string address = "bank.example/login";
    std::optional<std::string> came_from;
    std::vector<PageElement> fields = {{"name", PageElement::Kind::TextField, 100},
                                       {"password", PageElement::Kind::PasswordField, 200}};
    std::map<std::string, std::string> frames;   // where a field's document came from, if not the page's
    std::string focus;                           // a field's handle, or "address bar"
    std::map<std::string, std::string> hands_on; // the focus, from one field to another
};

// Each view refers to the one page instead of copying it, so a change to the page shows in views
// that were handed out before. A view must not outlive its browser.
class FakeBrowser final : public Accessibility {
public:
    bool available() override { return true; }
    std::unique_ptr<BrowserView> front_window_of(ProcessId) override { return std::make_unique<View>(page); }

    FakePage page;

private:
    struct View final : BrowserView {
        explicit View(FakePage& page) : page(page) {}

        std::optional<std::string> address() override { return page.address; }
        bool address_bar_has_focus() override { return page.focus == "address bar"; }
        std::optional<std::string> page_address() override { return page.came_from; }
        std::optional<std::string> page_address_around(const PageElement& element) override
        {
            // A field without an entry belongs to the page itself and moves with its address.
            auto frame = page.frames.find(element.handle);
            return frame == page.frames.end() ? page.address : frame->second;
        }
        std::optional<std::vector<PageElement>> fields(std::size_t) override { return page.fields; }
        std::optional<PageElement> focused() override
        {
            // A focus that is no field's handle, such as "address bar", gives nothing.
            auto field = std::ranges::find(page.fields, page.focus, &PageElement::handle);
            return field == page.fields.end() ? std::nullopt : std::optional(*field);
        }
        bool has_focus(const PageElement& element) override { return page.focus == element.handle; }
        bool ask_for_focus(const PageElement& element) override
        {
            // The answer is true even when the focus was handed on, so the caller has to look
            // again: with "password" handing on to "chat", has_focus says no for the password
            // field.
            auto next = page.hands_on.find(element.handle);
            page.focus = next == page.hands_on.end() ? element.handle : next->second;
            return true;
        }

        FakePage& page;
    };
};

struct FakeDesk {
    std::shared_ptr<FakeBrowser> browser = std::make_shared<FakeBrowser>();
    std::shared_ptr<FakeScreens> screens = std::make_shared<FakeScreens>();
    std::shared_ptr<FakeInput> input = std::make_shared<FakeInput>();

    // Shares the objects instead of copying them, so the test can still steer what the system
    // uses.
    void add_to(Platform& system) const
    {
        system.accessibility = browser;
        system.screens = screens;
        system.input = input;
    }
};

}
