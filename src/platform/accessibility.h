// What a browser tells a screen reader of its window. Every question has a time limit: a browser that hangs
// answers "none" or "no".
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "platform/processes.h"

namespace pexlo {

struct PageElement {
    enum class Kind { TextField, PasswordField, Other };

    std::string handle; // means something only to the view that gave it
    Kind kind = Kind::Other;
    int top = 0;       // on the screen, in pixels
    bool shown = true; // it has a width and a height
};

// One window of a browser. Use it from one thread at a time.
class BrowserView {
public:
    virtual ~BrowserView() = default;

    // The address bar's text. Nothing that a page draws can pass for it.
    virtual std::optional<std::string> address() = 0;
    virtual bool address_bar_has_focus() = 0;
    // Where the page on show came from: the bar may hold what the person began to type there.
    virtual std::optional<std::string> page_address() = 0;
    // The same for the document that an element is in: the page, or one of the frames that it embeds.
    virtual std::optional<std::string> page_address_around(const PageElement& element) = 0;

    // The page's first text and password fields, those of its frames too, in their order; none when the page
    // cannot be read.
    virtual std::optional<std::vector<PageElement>> fields(std::size_t most) = 0;
    // Where the keys go when the page has the keyboard.
    virtual std::optional<PageElement> focused() = 0;
    // They go there now.
    virtual bool has_focus(const PageElement& element) = 0;
    // Only asks: the page may hand the focus on.
    virtual bool ask_for_focus(const PageElement& element) = 0;
};

class Accessibility {
public:
    virtual ~Accessibility() = default;

    // Whether this desktop lets programs read each other's windows at all.
    virtual bool available() = 0;
    // The window of that process which is in front; null when it tells nothing of itself.
    virtual std::unique_ptr<BrowserView> front_window_of(ProcessId browser) = 0;
};

}
