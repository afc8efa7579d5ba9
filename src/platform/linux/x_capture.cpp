/*
 * Captures a monitor or a single window of an X server, making a new picture when the source or
 * the pointer in it has changed. After start(), the caller calls next() again and again: it takes
 * in the server's events, which set flags such as changed_ and moved_, and asks the subclass what
 * to read. Monitors are read as a part of the root window, windows from a pixmap that the
 * composite extension keeps. The pixels come through shared memory or over the connection, and the
 * pointer is blended in last. The flags have no lock, so one thread must make all the calls.
 */
#include "platform/linux/x_capture.h"

#include <algorithm>
#include <span>

#include <poll.h>
#include <sys/mman.h>
#include <unistd.h>
#include <xcb/composite.h>
#include <xcb/damage.h>
#include <xcb/randr.h>
#include <xcb/shm.h>
#include <xcb/xfixes.h>
#include <xcb/xinput.h>

namespace pexlo {

namespace {

using namespace std::chrono_literals;
using Moment = std::chrono::steady_clock::time_point;

constexpr auto source_gone = "That window is gone. Choose another one.";
constexpr auto cannot_capture = "This desktop does not let Pexlo capture that.";
constexpr auto between_checks = 250ms;                    // whether the source is still listed
// The shorter wait holds once the window has drawn something, the longer while it has drawn
// nothing.
constexpr auto least_redraw = 150ms, most_redraw = 500ms; // for a covered window

Moment now()
{
    return std::chrono::steady_clock::now();
}

// Both areas use the same coordinates, but the answer counts from the corner of `inside`. With
// `inside` at 1920,0 and 1920x1080 large, another area at 1900,10 of 100x50 gives left 0, right
// 80, top 10, bottom 60: 80x50 at 0,10. Areas that only touch give none.
std::optional<xcb_rectangle_t> overlap(const ScreenArea& inside, const ScreenArea& other)
{
    auto left = std::max(other.x - inside.x, 0), top = std::max(other.y - inside.y, 0);
    auto right = std::min<int>(other.x - inside.x + other.size.width, inside.size.width);
    auto bottom = std::min<int>(other.y - inside.y + other.size.height, inside.size.height);
    if (left >= right || top >= bottom)
        return std::nullopt;
    return xcb_rectangle_t{static_cast<std::int16_t>(left), static_cast<std::int16_t>(top),
                           static_cast<std::uint16_t>(right - left),
                           static_cast<std::uint16_t>(bottom - top)};
}

// Fetches pixels through memory that the server writes into; one on another machine sends them.
class PixelReader {
public:
    // Having the extension does not prove that the server can map our memory; share() finds that
    // out at the first read.
    explicit PixelReader(const XServer& server) : server_(server), shared_(server.has(&xcb_shm_id)) {}
    PixelReader(const PixelReader&) = delete;
    ~PixelReader() { release(); }

    // Gives rows without padding, four bytes a pixel, or null when the server refuses or sends
    // another amount. The memory stays the reader's and holds the picture only until the next
    // read.
    std::uint8_t* read(xcb_drawable_t from, const ScreenArea& area)
    {
        auto length = area.size.pixels() * 4;
        // The segment only grows; a smaller picture uses its beginning. Once sharing fails,
        // shared_ stays false and this same read goes on with the plain request below.
        if (shared_ && length > memory_.size())
            shared_ = share(length);
        if (shared_) {
            auto reply =
                server_.ask(xcb_shm_get_image, xcb_shm_get_image_reply, from, area.x, area.y, area.size.width,
                            area.size.height, ~0u, XCB_IMAGE_FORMAT_Z_PIXMAP, segment_, 0);
            return reply && reply->size == length ? memory_.data() : nullptr;
        }
        // Kept in a member because the returned pointer leads into this reply.
        sent_ = server_.ask(xcb_get_image, xcb_get_image_reply, XCB_IMAGE_FORMAT_Z_PIXMAP, from, area.x,
                            area.y, area.size.width, area.size.height, ~0u);
        return sent_ && std::cmp_equal(xcb_get_image_data_length(sent_.get()), length)
                   ? xcb_get_image_data(sent_.get())
                   : nullptr;
    }

private:
    // Memory without a name: nothing stays behind, however the program ends.
    bool share(std::size_t length)
    {
        release();
        int file = memfd_create("pexlo-capture", MFD_CLOEXEC);
        if (file < 0)
            return false;
        // A new memory file is empty, and touching a mapping beyond its end would kill the
        // program, so it gets its length first.
        void* memory = ftruncate(file, static_cast<off_t>(length)) == 0
                           ? mmap(nullptr, length, PROT_READ | PROT_WRITE, MAP_SHARED, file, 0)
                           : MAP_FAILED;
        if (memory == MAP_FAILED) {
            close(file);
            return false;
        }
        // Recorded before the server has agreed, so that release() unmaps the memory even after a
        // refusal.
        memory_ = {static_cast<std::uint8_t*>(memory), length};
        segment_ = xcb_generate_id(server_.connection());
        // The false leaves the segment writable for the server, which has to put the pixels there.
        auto asked =
            xcb_shm_attach_fd_checked(server_.connection(), segment_, file, false); // closes the file
        return server_.happened(asked);
    }

    void release()
    {
        if (memory_.empty())
            return;
        xcb_shm_detach(server_.connection(), segment_);
        munmap(memory_.data(), memory_.size());
        memory_ = {};
    }

    const XServer& server_;
    bool shared_;
    xcb_shm_seg_t segment_ = 0;
    // Its size is what the segment can hold, not the length of the last picture.
    std::span<std::uint8_t> memory_;
    Owned<xcb_get_image_reply_t> sent_;
};

// What monitors and windows have in common: hearing of changes, reading, and drawing the pointer.
class XCapture : public Capture {
public:
    explicit XCapture(Pointer pointer) : pointer_(pointer) {}

    // To be called once before next(). It is apart from the constructor because attach() is
    // virtual and may fail. Depth 24 is required since reading and blending count on four bytes a
    // pixel with the colours in the lower three.
    Result<> start()
    {
        if (!server_.works() || server_.screen().root_depth != 24 || !server_.has(&xcb_damage_id) ||
            !server_.has(&xcb_xfixes_id))
            return said(cannot_capture);
        // An extension serves only those who have told it their version.
        server_.ask(xcb_xfixes_query_version, xcb_xfixes_query_version_reply, 4, 0);
        server_.ask(xcb_damage_query_version, xcb_damage_query_version_reply, 1, 1);
        // The server hands out event numbers as it runs: if the extension's first event were 87,
        // the cursor's, which is number 1 within it, would arrive as 88. Both extensions were
        // found above, so the data is there.
        damaged_event_ = xcb_get_extension_data(x(), &xcb_damage_id)->first_event + XCB_DAMAGE_NOTIFY;
        cursor_event_ = xcb_get_extension_data(x(), &xcb_xfixes_id)->first_event + XCB_XFIXES_CURSOR_NOTIFY;
        xcb_xfixes_select_cursor_input(x(), root(), XCB_XFIXES_CURSOR_NOTIFY_MASK_DISPLAY_CURSOR);
        if (pointer_ == Pointer::Drawn)
            watch_pointer(0);
        reader_.emplace(server_);
        return attach();
    }

    // An empty result means nothing new yet, an error that the source or the connection is lost.
    // The view points into the reader's memory, so it must be used before the next call.
    Result<std::optional<PixelView>> next() final
    {
        hear_events();
        if (now() >= next_check_) {
            next_check_ = now() + between_checks;
            check_source();
            moved_ |= changed_; // nobody tells when a program has put the pointer elsewhere
        }
        if (gone_ || !server_.works())
            return said(source_gone);
        // Comes before changed_ is tested, because renewing a window's pixmap sets it. When there
        // is nothing to see, changed_ and moved_ stay as they are, and the picture is made once
        // there is.
        auto target = prepare();
        if (!target)
            return std::nullopt;
        // Asking for the pointer takes a round trip to the server, so it is done only after a hint
        // that it moved. The exchange stands first to clear the hint even when no pointer is
        // drawn.
        bool moved = std::exchange(moved_, false) && pointer_ == Pointer::Drawn;
        auto place = moved ? pointer_place() : drawn_pointer_;
        // A new shape empties cursor_, so a pointer inside the picture calls for another one even
        // if it stands still. Outside the picture its shape does not matter.
        if (!changed_ && place == drawn_pointer_ && (cursor_ || !place))
            return std::nullopt;

        // Before reading: what is drawn meanwhile counts as the next change.
        changed_ = false;
        // The server reports damage only when its bounding box grows. Emptying the box makes it
        // report drawing in the same spot again.
        xcb_damage_subtract(x(), damage_, XCB_NONE, XCB_NONE);
        other_layout_ = false;
        auto* bytes = reader_->read(target->drawable, target->area);
        hear_events(); // what was read may be another monitor's by now
        // Setting changed_ again makes the next call try once more, instead of waiting for new
        // drawing.
        if (!bytes || other_layout_) {
            changed_ = true;
            return std::nullopt;
        }
        drawn_pointer_ = place;
        if (place)
            draw_pointer(bytes, target->area.size, *place);
        return PixelView{bytes, target->area.size, std::size_t{target->area.size.width} * 4};
    }

protected:
    // The area is in the drawable's own coordinates, not always the screen's.
    struct Target {
        xcb_drawable_t drawable;
        ScreenArea area;
    };
    using Place = std::pair<int, int>;

    // Subclasses answer through the flags: check_source() sets gone_, and hear() gets each event
    // that is neither damage nor a new cursor shape.
    virtual Result<> attach() = 0;
    virtual void check_source() = 0;
    virtual void hear(const xcb_generic_event_t& event) = 0;
    virtual std::optional<Target> prepare() = 0;      // none while there is nothing to see
    virtual std::optional<Place> pointer_place() = 0; // in the picture
    virtual bool concerns(const xcb_rectangle_t&) const { return true; }

    xcb_connection_t* x() const { return server_.connection(); }
    xcb_window_t root() const { return server_.screen().root; }

    // Raw events reach us whichever window the pointer is in.
    void watch_pointer(std::uint32_t more_events)
    {
        // Without raw events, next() still asks for the pointer's place at each check of the
        // source.
        if (!server_.has(&xcb_input_id))
            return;
        server_.ask(xcb_input_xi_query_version, xcb_input_xi_query_version_reply, 2, 2);
        // The request wants the mask directly behind its head, whose 1 counts words of 32 bits. A
        // new selection replaces the former one, so motion is always asked for along with the
        // rest.
        struct {
            xcb_input_event_mask_t head;
            std::uint32_t events;
        } wanted{{XCB_INPUT_DEVICE_ALL_MASTER, 1}, XCB_INPUT_XI_EVENT_MASK_RAW_MOTION | more_events};
        server_.happened(xcb_input_xi_select_events_checked(x(), root(), 1, &wanted.head));
    }

    void watch_drawing(xcb_window_t window)
    {
        // One damage object serves the whole capture: next() and await_changes() empty it rather
        // than make another.
        damage_ = xcb_generate_id(x());
        xcb_damage_create(x(), damage_, window, XCB_DAMAGE_REPORT_LEVEL_BOUNDING_BOX);
    }

    // Forgets what was drawn so far.
    void await_changes()
    {
        xcb_damage_subtract(x(), damage_, XCB_NONE, XCB_NONE);
        changed_ = false;
    }

    // Never waits: it handles what has arrived and returns.
    void hear_events()
    {
        while (Owned<xcb_generic_event_t> event{xcb_poll_for_event(x())}) {
            moved_ |= event->response_type != damaged_event_; // the pointer, or the window below it
            if (event->response_type == damaged_event_)
                changed_ |= concerns(reinterpret_cast<const xcb_damage_notify_event_t&>(*event).area);
            else if (event->response_type == cursor_event_)
                cursor_.reset();
            else
                hear(*event);
        }
    }

    // Declared before the reader and so destroyed after it: the reader still needs the connection
    // to detach its memory.
    XServer server_;
    // changed_ starts true so that a source that draws nothing still gives a first picture.
    bool changed_ = true, gone_ = false, other_layout_ = false;

private:
    void draw_pointer(std::uint8_t* bytes, PixelSize size, Place place)
    {
        if (!cursor_)
            cursor_ = server_.ask(xcb_xfixes_get_cursor_image, xcb_xfixes_get_cursor_image_reply);
        // Zeroed, it is a picture of 0x0, so overlap() below finds nothing to draw. As it is not
        // null, next() takes the shape for known.
        if (!cursor_) // the server keeps it from us: there is nothing to draw, and no need to ask again
            cursor_.reset(static_cast<xcb_xfixes_get_cursor_image_reply_t*>(std::calloc(1, sizeof *cursor_)));
        // The place is that of the hot spot, and the image begins up and left of it: a pointer at
        // 100,50 with its hot spot at 4,2 is drawn from 96,48.
        ScreenArea area{
            place.first - cursor_->xhot, place.second - cursor_->yhot, {cursor_->width, cursor_->height}};
        auto shown = overlap({0, 0, size}, area);
        if (!shown)
            return;
        const auto* shape = xcb_xfixes_get_cursor_image_cursor_image(cursor_.get());
        // Runs over the visible part only. With area.x at -2, x starts at 0 and the shape is read
        // from its column 2.
        for (int y = shown->y; y < shown->y + shown->height; ++y)
            for (int x = shown->x; x < shown->x + shown->width; ++x) {
                auto colour = shape[(y - area.y) * cursor_->width + x - area.x]; // multiplied by its alpha
                auto* pixel = bytes + (static_cast<std::size_t>(y) * size.width + x) * 4;
                // A colour byte of 100 with alpha 128 over a pixel of 200 gives 100 + 200 * 127 /
                // 255 = 199. The pixel's fourth byte is left alone.
                for (int i = 0; i < 3; ++i)
                    pixel[i] = static_cast<std::uint8_t>((colour >> i * 8 & 255) +
                                                         pixel[i] * (255 - (colour >> 24)) / 255);
            }
    }

    const Pointer pointer_;
    std::optional<PixelReader> reader_;
    xcb_damage_damage_t damage_ = 0;
    int damaged_event_ = -1, cursor_event_ = -1;
    Moment next_check_;
    Owned<xcb_xfixes_get_cursor_image_reply_t> cursor_; // none since its shape changed
    // Where the pointer is in the last picture given out; none if it is not in it.
    std::optional<Place> drawn_pointer_;
    bool moved_ = true;
};

// Reads the monitor's part of the root window. The handle may change while it runs: with clicks
// followed, a press on another monitor moves the capture there.
class MonitorCapture final : public XCapture {
public:
    MonitorCapture(std::uint64_t handle, Pointer pointer) : XCapture(pointer), handle_(handle) {}

    // Turning it off passes 0, which ends the button events but keeps those of motion.
    void follow_clicks(bool on) override { watch_pointer(on ? 1u << XCB_INPUT_RAW_BUTTON_PRESS : 0); }

private:
    Result<> attach() override
    {
        watch_drawing(root()); // tells of everything at once, which must be heard before the first picture
        if (server_.has(&xcb_randr_id))
            xcb_randr_select_input(x(), root(),
                                   XCB_RANDR_NOTIFY_MASK_SCREEN_CHANGE | XCB_RANDR_NOTIFY_MASK_CRTC_CHANGE);
        // Also fills area_, which prepare() and concerns() rely on.
        check_source();
        if (gone_)
            return said(source_gone);
        return {};
    }

    void check_source() override
    {
        auto monitors = monitors_of(server_);
        auto monitor = std::ranges::find(monitors, handle_, &ScreenMonitor::handle);
        gone_ = monitor == monitors.end();
        if (!gone_)
            show(*monitor);
    }

    void hear(const xcb_generic_event_t& event) override
    {
        // Besides generic events, only the monitors' changes were asked for. The flag makes next()
        // drop a picture that was read while the layout changed.
        if (event.response_type != XCB_GE_GENERIC) { // the monitors have changed
            other_layout_ = true;
            return check_source();
        }
        const auto& press = reinterpret_cast<const xcb_input_raw_button_press_event_t&>(event);
        // The wheel counts as buttons 4 to 7.
        if (press.event_type != XCB_INPUT_RAW_BUTTON_PRESS || press.detail > 3)
            return;
        // The raw event does not say where on the screen the press was, so the pointer is asked
        // for.
        if (auto pointer = server_.ask(xcb_query_pointer, xcb_query_pointer_reply, root()))
            for (const auto& monitor : monitors_of(server_))
                if (monitor.area.contains(pointer->root_x, pointer->root_y))
                    return show(monitor);
    }

    void show(const ScreenMonitor& monitor)
    {
        handle_ = monitor.handle;
        // Stores the new area and compares the old one with it: a click on the monitor already
        // shown causes no new picture.
        changed_ |= std::exchange(area_, monitor.area) != monitor.area;
    }

    std::optional<Target> prepare() override { return Target{root(), area_}; }

    std::optional<Place> pointer_place() override
    {
        auto pointer = server_.ask(xcb_query_pointer, xcb_query_pointer_reply, root());
        if (!pointer || !area_.contains(pointer->root_x, pointer->root_y))
            return std::nullopt;
        // A pointer at 2000,300 on a monitor that begins at 1920,0 is at 80,300 in the picture.
        return Place{pointer->root_x - area_.x, pointer->root_y - area_.y};
    }

    // The root's damage covers every monitor. Drawing elsewhere is passed over without emptying
    // the server's box; drawing here later makes that box grow, and so is still reported.
    bool concerns(const xcb_rectangle_t& drawn) const override
    {
        return overlap(area_, {drawn.x, drawn.y, {drawn.width, drawn.height}}).has_value();
    }

    std::uint64_t handle_;
    ScreenArea area_;
};

// The server is asked to keep the window in a pixmap of its own, which it replaces whenever the window is
// resized or comes back.
class WindowCapture final : public XCapture {
public:
    WindowCapture(xcb_window_t window, Pointer pointer) : XCapture(pointer), window_(window) {}

    void follow_clicks(bool) override {}

private:
    using Parts = std::vector<xcb_rectangle_t>;

    Result<> attach() override
    {
        if (!server_.has(&xcb_composite_id))
            return said(cannot_capture);
        server_.ask(xcb_composite_query_version, xcb_composite_query_version_reply, 0, 4);
        if (!server_.attributes(window_))
            return said(source_gone);
        std::uint32_t events = XCB_EVENT_MASK_STRUCTURE_NOTIFY | XCB_EVENT_MASK_VISIBILITY_CHANGE |
                               XCB_EVENT_MASK_PROPERTY_CHANGE;
        // Asked for before the state is read below, so that a change between the two still arrives
        // as an event.
        xcb_change_window_attributes(x(), window_, XCB_CW_EVENT_MASK, &events);
        // Naming works only for a window that is redirected already. Asked after our own
        // redirection it would no longer tell whether someone else had done that before.
        kept_already_ = name_pixmap();
        // Automatic means that the server itself goes on painting the window to the screen.
        xcb_composite_redirect_window(x(), window_, XCB_COMPOSITE_REDIRECT_AUTOMATIC);
        watch_drawing(window_);
        hidden_ = is_minimized(server_, window_); // its answer comes after the events that all this causes
        hear_events();
        return {};
    }

    // A program may take its window away without destroying it; some do so for a moment to go full screen.
    void check_source() override
    {
        // Gone only when missing at two checks in a row: the first merely sets missing_, the
        // second finds it set. A window that returns in between clears it.
        bool missing = hidden_ && std::ranges::count(server_.windows(), window_) == 0;
        gone_ |= std::exchange(missing_, missing) && missing;
    }

    void hear(const xcb_generic_event_t& event) override
    {
        switch (event.response_type) {
        case XCB_DESTROY_NOTIFY:
            gone_ = true;
            break;
        case XCB_CONFIGURE_NOTIFY: {
            const auto& change = reinterpret_cast<const xcb_configure_notify_event_t&>(event);
            // renew() puts the border's width into area_.x, hence the comparison. A window that
            // was only moved matches on all counts and keeps its pixmap.
            outdated_ |=
                PixelSize{change.width, change.height} != area_.size || change.border_width != area_.x;
            break;
        }
        case XCB_MAP_NOTIFY:
        case XCB_UNMAP_NOTIFY:
        case XCB_VISIBILITY_NOTIFY: // a kept window counts as uncovered, so this means that it came back
            outdated_ = true;
            [[fallthrough]];
        case XCB_PROPERTY_NOTIFY:
            hidden_ = is_minimized(server_, window_);
            break;
        }
    }

    std::optional<Target> prepare() override
    {
        // While the window is hidden nothing is renewed; outdated_ waits until it is back, and
        // after a failed renewal the next call tries again.
        if (hidden_ || (outdated_ && !renew()))
            return std::nullopt;
        return Target{pixmap_, area_};
    }

    // A name stays with the pixmap it was given for, even when the window has got a new one, so
    // the old name is freed and another asked for. The request is a checked one because it fails
    // while the window is not viewable.
    bool name_pixmap()
    {
        if (pixmap_ != XCB_NONE)
            xcb_free_pixmap(x(), pixmap_);
        pixmap_ = xcb_generate_id(x());
        if (!server_.happened(xcb_composite_name_window_pixmap_checked(x(), window_, pixmap_)))
            pixmap_ = XCB_NONE;
        return pixmap_ != XCB_NONE;
    }

    // Takes the window's new shape and pixmap. If parts of it were covered, their pixels may
    // belong to other windows, so it waits for the window to draw them before anything is read.
    bool renew()
    {
        auto shape = server_.ask(xcb_get_geometry, xcb_get_geometry_reply, window_);
        if (!shape || !name_pixmap())
            return false;
        // Cleared before the waiting below, which hears events: a resize at that time must be able
        // to set it again.
        outdated_ = false;
        // The pixmap has the border on all sides, so with a border of 2 the contents begin at 2,2.
        area_ = {shape->border_width, shape->border_width, {shape->width, shape->height}};
        outermost_ = outermost();
        // The exchange stands first so that it clears the flag each time: a pixmap found whole
        // says nothing about the ones that follow it.
        auto covered = std::exchange(kept_already_, false) || composited() ? Parts() : covered_parts();
        if (!covered.empty()) {
            if (begins_with_what_covers_it(shape->depth))
                blacken(covered);
            await_drawing();
        }
        // await_drawing() has thrown earlier changes away, and the new pixmap must be read even if
        // the window draws no more.
        changed_ = true;
        return true;
    }

    // With a compositor every window is whole at all times.
    bool composited() const
    {
        // A compositor makes itself known by owning this selection, whose last digit is the
        // screen's number.
        auto owner = server_.ask(xcb_get_selection_owner, xcb_get_selection_owner_reply,
                                 server_.atom("_NET_WM_CM_S0"));
        return owner && owner->owner != XCB_NONE;
    }

    // The frame that the window manager put around it, or the window itself.
    xcb_window_t outermost() const
    {
        // Climbs until the parent is the root. If a question fails on the way, the last window
        // reached is the answer.
        auto window = window_;
        while (auto family = server_.ask(xcb_query_tree, xcb_query_tree_reply, window)) {
            if (family->parent == root() || family->parent == XCB_NONE)
                break;
            window = family->parent;
        }
        return window;
    }

    std::vector<xcb_window_t> children_of(xcb_window_t window) const // the lowest first
    {
        auto family = server_.ask(xcb_query_tree, xcb_query_tree_reply, window);
        if (!family)
            return {};
        const auto* children = xcb_query_tree_children(family.get());
        return {children, children + xcb_query_tree_children_length(family.get())};
    }

    // What lies below other windows or beyond the screen's edges, in the window's own pixels.
    Parts covered_parts() const
    {
        auto own = area_of(server_, window_), screen = area_of(server_, root());
        if (!own || !screen)
            return {};
        // Four large areas stand for what lies left of, above, right of and below the screen. A
        // window at x = -30 overlaps the first in its own columns 0 to 29.
        constexpr std::int32_t far = 1 << 16;
        std::vector<ScreenArea> covers = {{-far, -far, {far, 2 * far}},
                                          {-far, -far, {2 * far, far}},
                                          {static_cast<std::int32_t>(screen->size.width), 0, {far, far}},
                                          {0, static_cast<std::int32_t>(screen->size.height), {far, far}}};
        auto stack = children_of(root());
        // The step is part of the condition, so it skips the window's own frame and also serves
        // `continue`. A frame that is not in the list ends the loop at once.
        for (auto above = std::ranges::find(stack, outermost_);
             above != stack.end() && ++above != stack.end();) {
            // Windows that are not on view or only take input hide nothing.
            auto facts = server_.attributes(*above);
            if (!facts || facts->map_state != XCB_MAP_STATE_VIEWABLE ||
                facts->_class != XCB_WINDOW_CLASS_INPUT_OUTPUT)
                continue;
            // Geometry leaves the border out: 100 wide with a border of 3 covers 106.
            if (auto shape = server_.ask(xcb_get_geometry, xcb_get_geometry_reply, *above))
                covers.push_back(
                    {shape->x,
                     shape->y,
                     {shape->width + 2u * shape->border_width, shape->height + 2u * shape->border_width}});
        }
        Parts parts;
        for (const auto& cover : covers)
            if (auto part = overlap(*own, cover))
                parts.push_back(*part);
        return parts;
    }

    // A new pixmap begins as a copy of the window's parent. Of a frame the server takes only what is to be
    // seen, but of the screen itself, or across depths, it takes other windows too.
    bool begins_with_what_covers_it(std::uint8_t depth) const
    {
        auto family = server_.ask(xcb_query_tree, xcb_query_tree_reply, window_);
        auto parent =
            family ? server_.ask(xcb_get_geometry, xcb_get_geometry_reply, family->parent) : nullptr;
        // When the parent cannot be asked, the answer is yes, so that the covered parts are
        // blackened.
        return !parent || family->parent == root() || parent->depth != depth;
    }

    void blacken(const Parts& covered) const
    {
        auto pen = xcb_generate_id(x());
        // The values must follow the order of the mask's bits. Including inferiors paints over
        // child windows too, which would otherwise be left out.
        std::uint32_t values[] = {0, XCB_SUBWINDOW_MODE_INCLUDE_INFERIORS};
        xcb_create_gc(x(), pen, window_, XCB_GC_FOREGROUND | XCB_GC_SUBWINDOW_MODE, values);
        xcb_poly_fill_rectangle(x(), window_, pen, static_cast<std::uint32_t>(covered.size()),
                                covered.data());
        xcb_free_gc(x(), pen);
        // A window laid over those parts and taken away again has the server ask everything below it to draw.
        for (const auto& part : covered) {
            // As a child of the window, the veil takes the part's coordinates as they are, and as
            // the newest child it lies above the others.
            auto veil = xcb_generate_id(x());
            std::uint32_t unmanaged = 1;
            xcb_create_window(x(), XCB_COPY_FROM_PARENT, veil, window_, part.x, part.y, part.width,
                              part.height, 0, XCB_WINDOW_CLASS_INPUT_OUTPUT, XCB_COPY_FROM_PARENT,
                              XCB_CW_OVERRIDE_REDIRECT, &unmanaged);
            xcb_map_window(x(), veil);
            xcb_destroy_window(x(), veil);
        }
    }

    // What was covered is black until the window has drawn it again.
    void await_drawing()
    {
        server_.attributes(window_); // what we drew ourselves has happened when the answer is here
        hear_events();
        // Drops the damage that our own black caused, so that changed_ in the loop below means
        // drawing that came later.
        await_changes();
        // poll() only watches the connection and sends nothing, so waiting requests have to go out
        // first.
        xcb_flush(x());
        // Drawing after 40 ms ends the wait at 150 ms, drawing after 300 ms ends it right then,
        // and none at all ends it at 500 ms.
        for (auto began = now();
             !gone_ && server_.works() && now() - began < (changed_ ? least_redraw : most_redraw);) {
            pollfd wanted = {xcb_get_file_descriptor(x()), POLLIN, 0};
            // The short limit lets the loop look at the clock even when no event comes.
            poll(&wanted, 1, 20);
            hear_events();
        }
    }

    std::optional<Place> pointer_place() override
    {
        auto inside = server_.ask(xcb_query_pointer, xcb_query_pointer_reply, window_);
        if (!inside || !ScreenArea{0, 0, area_.size}.contains(inside->win_x, inside->win_y))
            return std::nullopt;
        // Asked of the root, the answer names the topmost window under the pointer, to be compared
        // with this window's frame.
        auto on_screen = server_.ask(xcb_query_pointer, xcb_query_pointer_reply, root());
        if (!on_screen || on_screen->child != outermost_)
            return std::nullopt; // it is in what covers the window
        return Place{inside->win_x, inside->win_y};
    }

    const xcb_window_t window_;
    xcb_window_t outermost_ = XCB_NONE;
    xcb_pixmap_t pixmap_ = XCB_NONE;
    ScreenArea area_; // in the pixmap, which holds the window's border too
    // outdated_ starts true, so the first prepare() names a pixmap and fills area_.
    bool outdated_ = true, hidden_ = false, missing_ = false;
    bool kept_already_ = false; // for another capture, so that its pixmap is whole
};

}

// Empty only when the root's own area cannot be had; otherwise at least one monitor is there and
// one is marked primary.
std::vector<ScreenMonitor> monitors_of(const XServer& server)
{
    std::vector<ScreenMonitor> monitors;
    auto root = server.screen().root;
    auto screen = area_of(server, root);
    if (!screen)
        return monitors;
    auto listed = server.has(&xcb_randr_id)
                      ? server.ask(xcb_randr_get_monitors, xcb_randr_get_monitors_reply, root, true)
                      : nullptr;
    if (listed)
        for (auto each = xcb_randr_get_monitors_monitors_iterator(listed.get()); each.rem > 0;
             xcb_randr_monitor_info_next(&each)) {
            const auto& monitor = *each.data;
            // Cut to the screen, since the server refuses to read beyond the root's edge. A
            // monitor wholly outside is left out.
            auto part = overlap(*screen, {monitor.x, monitor.y, {monitor.width, monitor.height}});
            auto name = server.ask(xcb_get_atom_name, xcb_get_atom_name_reply, monitor.name);
            if (part && name)
                monitors.push_back({monitor.name,
                                    std::string(xcb_get_atom_name_name(name.get()), name->name_len),
                                    {part->x, part->y, {part->width, part->height}},
                                    monitor.primary != 0});
        }
    // Serves without the extension, after a failed answer, and when no listed monitor was usable.
    if (monitors.empty())
        monitors.push_back({root, "screen", *screen});
    if (std::ranges::none_of(monitors, &ScreenMonitor::primary))
        monitors.front().primary = true;
    return monitors;
}

std::optional<ScreenArea> area_of(const XServer& server, xcb_window_t window)
{
    auto shape = server.ask(xcb_get_geometry, xcb_get_geometry_reply, window);
    // Geometry gives the corner relative to the parent, which may be a frame, so the server
    // translates it to the screen. The size leaves the border out.
    auto place = server.ask(xcb_translate_coordinates, xcb_translate_coordinates_reply, window,
                            server.screen().root, 0, 0);
    if (!shape || !place)
        return std::nullopt;
    return ScreenArea{place->dst_x, place->dst_y, {shape->width, shape->height}};
}

// A window that no longer exists counts as minimized too, as does one whose frame is unmapped,
// because it is then not viewable.
bool is_minimized(const XServer& server, xcb_window_t window)
{
    auto facts = server.attributes(window);
    return !facts || facts->map_state != XCB_MAP_STATE_VIEWABLE ||
           std::ranges::count(server.property(window, "_NET_WM_STATE"), server.atom("_NET_WM_STATE_HIDDEN")) >
               0;
}

Result<std::unique_ptr<Capture>> start_capture(CaptureSource source, Pointer pointer)
{
    std::unique_ptr<XCapture> capture;
    if (source.kind == CaptureSource::Kind::Monitor)
        capture = std::make_unique<MonitorCapture>(source.handle, pointer);
    else
        capture = std::make_unique<WindowCapture>(static_cast<xcb_window_t>(source.handle), pointer);
    // Makes no picture yet: the first one comes from next().
    TRY(capture->start());
    return capture;
}

}
