// X11 only. Below Wayland the X server sees its own windows but a black screen, so no monitor is listed
// there.
#include "platform/screens.h"

#include <algorithm>
#include <span>

#include "base/text.h"
#include "platform/linux/services.h"
#include "platform/linux/x_capture.h"

namespace pexlo {

namespace {

constexpr std::uint32_t longest_title = 1024;       // bytes
constexpr std::uint32_t most_icon_values = 1 << 21; // all sizes together
constexpr std::uint32_t largest_icon_side = 1024;

// Takes the first of the two properties that holds bytes and is not empty, so a window without
// _NET_WM_NAME still gets its older WM_NAME.
std::string title_of(const XServer& server, xcb_window_t window)
{
    for (auto name : {"_NET_WM_NAME", "WM_NAME"}) {
        // X counts the length of a property in units of four bytes, hence the division.
        auto reply = server.ask(xcb_get_property, xcb_get_property_reply, false, window, server.atom(name),
                                XCB_GET_PROPERTY_TYPE_ANY, 0, longest_title / 4);
        if (!reply || reply->format != 8 || reply->value_len == 0)
            continue;
        std::string_view bytes(static_cast<const char*>(xcb_get_property_value(reply.get())),
                               reply->value_len);
        // STRING means Latin-1, but bytes that are valid UTF-8 are taken as that. "Caf\xe9" is not
        // valid, so its last byte is converted to é below.
        if (reply->type != XCB_ATOM_STRING || is_utf8(bytes))
            return utf8_lossy(bytes);
        std::string title; // from Latin-1
        // Unsigned, as a signed char would make 0xe9 negative.
        for (unsigned char byte : bytes)
            append_char(title, byte);
        return title;
    }
    return {};
}

// The property holds the name of this instance, then the class.
std::string class_of(const XServer& server, xcb_window_t window)
{
    auto reply = server.ask(xcb_get_property, xcb_get_property_reply, false, window, XCB_ATOM_WM_CLASS,
                            XCB_ATOM_STRING, 0, longest_title / 4);
    if (!reply || reply->format != 8)
        return {};
    auto names = split({static_cast<const char*>(xcb_get_property_value(reply.get())), reply->value_len}, 0);
    // A property with only one name has no class and gives an empty text.
    return names.size() > 1 ? utf8_lossy(names[1]) : "";
}

// The property holds one icon after the other: width, height, and a value for each pixel.
std::optional<Pixels> best_icon(std::span<const std::uint32_t> values, std::uint32_t size)
{
    // Only a view into `values`; pixels are not copied until the choice is made.
    std::optional<PixelView> best;
    while (values.size() > 2) {
        PixelSize next{values[0], values[1]};
        // After a damaged header nobody knows where the next icon begins, so the search ends.
        // Icons found before it still count.
        if (next.pixels() == 0 || next.width > largest_icon_side || next.height > largest_icon_side ||
            next.pixels() > values.size() - 2)
            break;
        // The smallest that is large enough, else the largest.
        if (!best || (best->size.width < size ? next.width > best->size.width
                                              : next.width >= size && next.width < best->size.width))
            best = {reinterpret_cast<const std::uint8_t*>(&values[2]), next, std::size_t{next.width} * 4};
        // The two values of the header and the pixels: an icon of 16 by 16 takes 258 values.
        values = values.subspan(2 + next.pixels());
    }
    return best ? std::optional(shrink(*best, {size, size}, Alpha::Counts)) : std::nullopt;
}

// The desktop's own panel and background.
bool belongs_to_desktop(const XServer& server, xcb_window_t window)
{
    auto types = server.property(window, "_NET_WM_WINDOW_TYPE");
    // A window can name several types, and one of these two is enough. A window without the
    // property counts as an ordinary one.
    return std::ranges::any_of(types, [&](auto type) {
        return type == server.atom("_NET_WM_WINDOW_TYPE_DOCK") ||
               type == server.atom("_NET_WM_WINDOW_TYPE_DESKTOP");
    });
}

// Monitors and windows are listed through server_, while window_icon opens a connection of its own
// for each call. Both picture() and capture() build on start_capture and differ in whether the
// pointer is drawn.
class LinuxScreens final : public Screens {
public:
    std::vector<ScreenMonitor> monitors() override
    {
        return is_wayland_session() ? std::vector<ScreenMonitor>{} : server_.ask(monitors_of);
    }

    std::vector<ScreenWindow> windows() override
    {
        return server_.ask([](const XServer& server) {
            std::vector<ScreenWindow> windows;
            // A window without an area is left out, which also drops one that is destroyed but
            // still named in the server's list.
            for (auto window : server.windows())
                if (auto area = area_of(server, window); area && !belongs_to_desktop(server, window))
                    windows.push_back({window, title_of(server, window), server.process_of(window), *area,
                                       is_minimized(server, window), class_of(server, window)});
            return windows;
        });
    }

    std::optional<Pixels> window_icon(std::uint64_t window, std::uint32_t size) override
    {
        // When there is no connection to the server, the window just has no icon.
        XServer server;
        if (!server.works())
            return std::nullopt;
        return best_icon(server.property(static_cast<xcb_window_t>(window), "_NET_WM_ICON", most_icon_values),
                         size);
    }

    std::optional<Pixels> picture(CaptureSource source, PixelSize limits) override
    {
        auto capture = start_capture(source, Pointer::Hidden);
        // Asks once and does not wait. An error and "no picture now", as for a minimized window,
        // both end in nullopt.
        auto seen = capture ? (*capture)->next().value_or(std::nullopt) : std::nullopt;
        return seen ? std::optional(shrink(*seen, limits, Alpha::Ignored)) : std::nullopt;
    }

    Result<std::unique_ptr<Capture>> capture(CaptureSource source) override
    {
        return start_capture(source, Pointer::Drawn);
    }

private:
    KeptXServer server_;
};

}

std::shared_ptr<Screens> linux_screens()
{
    return std::make_shared<LinuxScreens>();
}

}
