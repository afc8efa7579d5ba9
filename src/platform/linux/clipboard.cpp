// X keeps no clipboard: whoever copied last owns the selection CLIPBOARD and answers those who paste. A
// thread of ours does that, so that a secret never passes through the window toolkit.
#include "platform/clipboard.h"

#include <algorithm>
#include <condition_variable>
#include <map>
#include <mutex>
#include <thread>

#include <sys/ioctl.h>

#include "base/guarded.h"
#include "base/text.h"
#include "base/thread_name.h"
#include "platform/linux/services.h"
#include "platform/linux/x_server.h"

namespace pexlo {

namespace {

using Formats = std::vector<std::pair<std::string_view, std::string_view>>; // name and content

constexpr auto patience = std::chrono::seconds(2);
constexpr auto too_soon_to_paste = std::chrono::milliseconds(500); // for a person
constexpr std::string_view secret_mark = "x-kde-passwordManagerHint";
constexpr std::uint16_t buffer = 16'384; // bytes that a connection keeps at most, each way

class Selection {
public:
    // Null without an X server.
    static std::unique_ptr<Selection> open()
    {
        auto selection = std::make_unique<Selection>();
        if (!selection->server_.works())
            return nullptr;
        selection->begin();
        return selection;
    }

    ~Selection()
    {
        if (!thread_.joinable())
            return;
        xcb_destroy_window(connection(), window_);
        xcb_flush(connection());
        thread_.join();
    }

    bool works() const { return server_.works(); }

    // The server's clock, which it tells only with an event.
    std::optional<xcb_timestamp_t> now()
    {
        return await(told_time_, [&] {
            xcb_change_property(connection(), XCB_PROP_MODE_APPEND, window_, XCB_ATOM_WM_NAME,
                                XCB_ATOM_STRING, 8, 0, nullptr);
        });
    }

    // The server refuses when somebody has copied since `time`.
    bool offer(const Formats& formats, xcb_timestamp_t time)
    {
        std::map<xcb_atom_t, Secret> offered;
        for (auto [name, content] : formats)
            offered[server_.atom(name)] = Secret::copy_of(content);
        {
            std::scoped_lock lock(mutex_);
            offered_ = std::move(offered);
            owned_since_ = time;
            offered_at_ = std::chrono::steady_clock::now();
        }
        xcb_set_selection_owner(connection(), window_, clipboard_, time);
        auto owner = server_.ask(xcb_get_selection_owner, xcb_get_selection_owner_reply, clipboard_);
        return owner && owner->owner == window_;
    }

    // Whoever owns it: a clipboard manager may have taken the text over from us.
    bool holds(const Secret& text)
    {
        auto format = server_.atom("UTF8_STRING"), in_parts = server_.atom("INCR");
        auto answer = await(pasted_, [&] {
            xcb_convert_selection(connection(), window_, clipboard_, format, place_, XCB_CURRENT_TIME);
        });
        if (answer != place_)
            return false;
        auto pasted = read_place(text.size() / 4 + 1);
        if (pasted && pasted->type == in_parts)
            take_parts();
        xcb_delete_property(connection(), window_, place_);
        if (!pasted || pasted->type == in_parts)
            return false;
        auto* bytes = static_cast<char*>(xcb_get_property_value(pasted.get()));
        auto size = static_cast<std::size_t>(xcb_get_property_value_length(pasted.get()));
        bool same = pasted->bytes_after == 0 && equal_in_constant_time({bytes, size}, text.reveal());
        wipe(bytes, size);
        return same;
    }

    // The connection keeps what went through it last: a password that was copied, more than once. This fills
    // its buffer of requests and that of answers with nothing.
    void forget()
    {
        constexpr std::size_t request = 4; // bytes
        const Bytes nothing(buffer, '\0');
        await(forgotten_, [&] { // nobody is answered meanwhile, which would empty the buffer half-way
            for (std::size_t sent = 0; sent < buffer; sent += request)
                xcb_no_operation(connection());
            xcb_change_property(connection(), XCB_PROP_MODE_REPLACE, window_, nothing_, XCB_ATOM_STRING, 8,
                                buffer, nothing.data());
        });
    }

private:
    xcb_connection_t* connection() const { return server_.connection(); }

    Owned<xcb_get_property_reply_t> read_place(std::size_t words)
    {
        return server_.ask(xcb_get_property, xcb_get_property_reply, false, window_, place_,
                           XCB_GET_PROPERTY_TYPE_ANY, 0, static_cast<std::uint32_t>(words));
    }

    // No password is as long as a text that comes in parts. But until its owner has got rid of the last one,
    // which is empty, it may serve nobody else.
    void take_parts()
    {
        Owned<xcb_get_property_reply_t> part;
        do {
            if (!await(part_came_, [&] { xcb_delete_property(connection(), window_, place_); }))
                return;
            part = read_place(0);
        } while (part && part->bytes_after > 0);
    }

    void begin()
    {
        clipboard_ = server_.atom("CLIPBOARD");
        targets_ = server_.atom("TARGETS");
        timestamp_ = server_.atom("TIMESTAMP");
        nothing_ = server_.atom("PEXLO_NOTHING");
        place_ = server_.atom("PEXLO_PASTED");
        mark_ = server_.atom(secret_mark);
        window_ = xcb_generate_id(connection());
        std::uint32_t events = XCB_EVENT_MASK_PROPERTY_CHANGE | XCB_EVENT_MASK_STRUCTURE_NOTIFY;
        xcb_create_window(connection(), 0, window_, server_.screen().root, 0, 0, 1, 1, 0,
                          XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, XCB_CW_EVENT_MASK, &events);
        thread_ = std::thread([this] { serve(); });
    }

    // Sends a request whose answer is an event.
    template <class Request>
    std::optional<std::uint32_t> await(std::optional<std::uint32_t>& answer, Request&& request)
    {
        std::unique_lock lock(mutex_);
        answer.reset();
        request();
        xcb_flush(connection());
        heard_.wait_for(lock, patience, [&] { return answer.has_value(); });
        return answer;
    }

    void serve()
    {
        name_thread("pexlo-clipboard");
        while (auto event = Owned<xcb_generic_event_t>(xcb_wait_for_event(connection()))) {
            std::scoped_lock lock(mutex_);
            switch (event->response_type & 0x7f) {
            case XCB_SELECTION_REQUEST:
                hand_out(reinterpret_cast<xcb_selection_request_event_t&>(*event));
                break;
            case XCB_SELECTION_CLEAR:
                if (reinterpret_cast<xcb_selection_clear_event_t&>(*event).time > owned_since_)
                    offered_.clear();
                break;
            case XCB_SELECTION_NOTIFY:
                pasted_ = reinterpret_cast<xcb_selection_notify_event_t&>(*event).property;
                break;
            case XCB_PROPERTY_NOTIFY:
                if (auto& change = reinterpret_cast<xcb_property_notify_event_t&>(*event);
                    change.atom == XCB_ATOM_WM_NAME)
                    told_time_ = change.time;
                else if (change.atom == nothing_ && change.state == XCB_PROPERTY_NEW_VALUE) {
                    read_nothing();
                    forgotten_ = change.time;
                } else if (change.atom == place_ && change.state == XCB_PROPERTY_NEW_VALUE)
                    part_came_ = change.time;
                break;
            case XCB_DESTROY_NOTIFY:
                return;
            }
            heard_.notify_all();
        }
    }

    // An answer's head may come before the rest, which then passes the buffer by. So all of it has to be
    // there before anybody reads: whoever waits for this does not.
    void read_nothing()
    {
        auto asked =
            xcb_get_property(connection(), true, window_, nothing_, XCB_GET_PROPERTY_TYPE_ANY, 0, buffer / 4);
        xcb_flush(connection());
        auto end = std::chrono::steady_clock::now() + patience;
        for (int there = 0; there < int{buffer} && std::chrono::steady_clock::now() < end;
             ioctl(xcb_get_file_descriptor(connection()), FIONREAD, &there))
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        Owned<xcb_get_property_reply_t>(xcb_get_property_reply(connection(), asked, nullptr));
    }

    // Some histories do not mind the mark of a secret. They read what is copied at once.
    bool is_for_a_history(const xcb_selection_request_event_t& request) const
    {
        return offered_.contains(mark_) && request.target != mark_ && request.requestor != window_ &&
               std::chrono::steady_clock::now() - offered_at_ < too_soon_to_paste;
    }

    void hand_out(const xcb_selection_request_event_t& request)
    {
        auto place = request.property ? request.property : request.target;
        auto put = [&](xcb_atom_t type, std::uint8_t bits, std::size_t count, const void* values) {
            xcb_change_property(connection(), XCB_PROP_MODE_REPLACE, request.requestor, place, type, bits,
                                static_cast<std::uint32_t>(count), values);
        };
        if (request.target == targets_) {
            std::vector<xcb_atom_t> targets = {targets_, timestamp_};
            for (const auto& format : offered_)
                targets.push_back(format.first);
            put(XCB_ATOM_ATOM, 32, targets.size(), targets.data());
        } else if (request.target == timestamp_) {
            put(XCB_ATOM_INTEGER, 32, 1, &owned_since_);
        } else if (auto format = offered_.find(request.target);
                   format != offered_.end() && !is_for_a_history(request)) {
            put(request.target, 8, format->second.size(), format->second.reveal().data());
        } else {
            place = XCB_NONE;
        }

        // Every event that is sent has 32 bytes.
        union {
            char bytes[32] = {};
            xcb_selection_notify_event_t event;
        } answer;
        answer.event = {XCB_SELECTION_NOTIFY, 0,    0, request.time, request.requestor, request.selection,
                        request.target,       place};
        xcb_send_event(connection(), false, request.requestor, XCB_EVENT_MASK_NO_EVENT, answer.bytes);
        xcb_flush(connection());
    }

    XServer server_;
    xcb_window_t window_ = XCB_NONE;
    xcb_atom_t clipboard_ = XCB_NONE, targets_ = XCB_NONE, timestamp_ = XCB_NONE, nothing_ = XCB_NONE,
               place_ = XCB_NONE, // for what we paste ourselves
        mark_ = XCB_NONE;
    std::thread thread_;

    std::mutex mutex_; // for all below
    std::condition_variable heard_;
    std::map<xcb_atom_t, Secret> offered_;
    xcb_timestamp_t owned_since_ = 0;
    std::chrono::steady_clock::time_point offered_at_;
    std::optional<std::uint32_t> told_time_, pasted_, part_came_, forgotten_;
};

class LinuxClipboard final : public Clipboard {
public:
    Result<> copy_file(const Path& file) override
    {
        std::string address = "file://";
        for (const auto& part : file.relative_path())
            address += "/" + url_encode(part.native());
        return copy(
            {{"text/uri-list", address + "\r\n"}, {"x-special/gnome-copied-files", "copy\n" + address}});
    }

    Result<> copy_secret(const Secret& text) override
    {
        auto clear = text.reveal();
        Formats formats = {
            {"UTF8_STRING", clear}, {"text/plain;charset=utf-8", clear}, {secret_mark, "secret"}};
        // The formats of old programs have another encoding, which agrees only in ASCII.
        if (std::ranges::all_of(clear, [](unsigned char byte) { return byte < 0x80; }))
            formats.insert(formats.end(), {{"STRING", clear}, {"text/plain", clear}});
        return copy(formats);
    }

    void take_back(const Secret& text) override
    {
        auto held = selection_.lock();
        auto& selection = *held;
        if (!selection)
            return;
        // Offering nothing, instead of giving the selection up: some desktops would bring their copy back.
        if (auto before = selection->now(); before && selection->holds(text))
            selection->offer({}, *before);
        selection->forget();
    }

private:
    Result<> copy(const Formats& formats)
    {
        auto held = selection_.lock();
        auto& selection = *held;
        if (!selection || !selection->works())
            selection = Selection::open();
        auto now = selection ? selection->now() : std::nullopt;
        if (!now)
            return said("The clipboard would not take it.");
        if (!selection->offer(formats, *now))
            return said("The clipboard is in use by another program. Try again.");
        return {};
    }

    Guarded<std::unique_ptr<Selection>> selection_; // from the first copy on
};

}

std::shared_ptr<Clipboard> linux_clipboard()
{
    return std::make_shared<LinuxClipboard>();
}

}
