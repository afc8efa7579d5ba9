// Presses are learnt from the X server's raw events, which come whoever holds the keyboard. A grab only keeps
// a taken combination from the program in front, and shows whether another program has it.
#include "platform/global_keys.h"

#include <algorithm>
#include <bitset>
#include <condition_variable>
#include <list>
#include <mutex>
#include <thread>

#include <linux/input-event-codes.h>
#include <X11/keysym.h>
#include <xcb/xinput.h>

#include "base/thread_name.h"
#include "platform/linux/keymap.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

using Keys = std::bitset<256>; // by key code

// Where a key lies on an American keyboard, as the kernel numbers it; 0 for none.
int place_of(std::uint32_t key)
{
    // clang-format off
    static constexpr int letters[] = {
        KEY_A, KEY_B, KEY_C, KEY_D, KEY_E, KEY_F, KEY_G, KEY_H, KEY_I, KEY_J, KEY_K, KEY_L, KEY_M,
        KEY_N, KEY_O, KEY_P, KEY_Q, KEY_R, KEY_S, KEY_T, KEY_U, KEY_V, KEY_W, KEY_X, KEY_Y, KEY_Z};
    static constexpr int digits[] = {KEY_0, KEY_1, KEY_2, KEY_3, KEY_4, KEY_5, KEY_6, KEY_7, KEY_8, KEY_9};
    static constexpr int numpad_and_functions[] = {
        KEY_KP0, KEY_KP1, KEY_KP2, KEY_KP3, KEY_KP4, KEY_KP5, KEY_KP6, KEY_KP7, KEY_KP8, KEY_KP9,
        KEY_KPASTERISK, KEY_KPPLUS, 0, KEY_KPMINUS, KEY_KPDOT, KEY_KPSLASH,
        KEY_F1, KEY_F2, KEY_F3, KEY_F4, KEY_F5, KEY_F6, KEY_F7, KEY_F8, KEY_F9, KEY_F10, KEY_F11, KEY_F12,
        KEY_F13, KEY_F14, KEY_F15, KEY_F16, KEY_F17, KEY_F18, KEY_F19, KEY_F20, KEY_F21, KEY_F22, KEY_F23, KEY_F24};
    static constexpr std::pair<std::uint32_t, int> others[] = {
        {8, KEY_BACKSPACE}, {9, KEY_TAB}, {13, KEY_ENTER}, {19, KEY_PAUSE}, {32, KEY_SPACE}, {33, KEY_PAGEUP},
        {34, KEY_PAGEDOWN}, {35, KEY_END}, {36, KEY_HOME}, {37, KEY_LEFT}, {38, KEY_UP}, {39, KEY_RIGHT},
        {40, KEY_DOWN}, {44, KEY_SYSRQ}, {45, KEY_INSERT}, {46, KEY_DELETE}, {145, KEY_SCROLLLOCK},
        {186, KEY_SEMICOLON}, {187, KEY_EQUAL}, {188, KEY_COMMA}, {189, KEY_MINUS}, {190, KEY_DOT},
        {191, KEY_SLASH}, {192, KEY_GRAVE}, {219, KEY_LEFTBRACE}, {220, KEY_BACKSLASH}, {221, KEY_RIGHTBRACE},
        {222, KEY_APOSTROPHE}};
    // clang-format on
    constexpr std::uint32_t numpad_0 = 0x60;
    if (key - 'A' < std::size(letters))
        return letters[key - 'A'];
    if (key - '0' < std::size(digits))
        return digits[key - '0'];
    if (key - numpad_0 < std::size(numpad_and_functions))
        return numpad_and_functions[key - numpad_0];
    auto other = std::ranges::find(others, key, &std::pair<std::uint32_t, int>::first);
    return other == std::end(others) ? 0 : other->second;
}

// Which key is which in the layout that is in use.
class Layout {
public:
    Layout() = default;
    explicit Layout(const XServer& server)
    {
        auto keymap = read_keymap(server);
        auto state = keyboard_state(server);
        auto modifiers = server.ask(xcb_get_modifier_mapping, xcb_get_modifier_mapping_reply);
        if (!keymap || !state || !modifiers)
            return;
        for (unsigned code = 0; code < symbols_.size(); ++code) {
            const xkb_keysym_t* symbols = nullptr;
            if (xkb_keymap_key_get_syms_by_level(keymap.get(), code, state->group, 0, &symbols) == 1)
                symbols_[code] = *symbols;
        }
        const auto* codes = xcb_get_modifier_mapping_keycodes(modifiers.get());
        for (int i = 0; i < xcb_get_modifier_mapping_keycodes_length(modifiers.get()); ++i)
            if (codes[i])
                note_modifier(codes[i], 1u << (i / modifiers->keycodes_per_modifier));
    }

    // A letter is the key that writes it. All other keys go by their place, as the page names them.
    xcb_keycode_t code_of(std::uint32_t key) const
    {
        constexpr int first_code = 8;
        if (key >= 'A' && key <= 'Z')
            if (auto found = std::ranges::find(symbols_, XK_a + (key - 'A')); found != symbols_.end())
                return static_cast<xcb_keycode_t>(found - symbols_.begin());
        auto place = place_of(key);
        return static_cast<xcb_keycode_t>(place ? place + first_code : 0);
    }

    std::uint32_t modifiers_among(const Keys& down) const
    {
        std::uint32_t held = 0;
        for (const auto& modifier : modifiers_)
            if ((modifier.keys & down).any())
                held |= modifier.bit;
        return held;
    }

    // What the server calls these modifiers, under every mix of Caps Lock, Num Lock and Scroll Lock.
    std::vector<std::uint16_t> masks_of(std::uint32_t modifiers) const
    {
        unsigned mask = 0;
        for (const auto& modifier : modifiers_)
            if (modifiers & modifier.bit)
                mask |= modifier.mask;
        std::vector<std::uint16_t> masks;
        for (unsigned locks = 0; locks <= locks_; ++locks)
            if ((locks & ~locks_) == 0)
                masks.push_back(static_cast<std::uint16_t>(mask | locks));
        return masks;
    }

private:
    struct Modifier {
        std::uint32_t bit;
        unsigned mask;
        Keys keys;
    };

    void note_modifier(xcb_keycode_t code, unsigned mask)
    {
        if (symbols_[code] == XK_Num_Lock || symbols_[code] == XK_Scroll_Lock)
            locks_ |= mask;
        for (auto& modifier : modifiers_)
            if (modifier.mask == mask)
                modifier.keys.set(code);
    }

    std::array<xcb_keysym_t, 256> symbols_{};
    std::array<Modifier, 4> modifiers_{{{KeyCombo::Alt, XCB_MOD_MASK_1, {}},
                                        {KeyCombo::Ctrl, XCB_MOD_MASK_CONTROL, {}},
                                        {KeyCombo::Shift, XCB_MOD_MASK_SHIFT, {}},
                                        {KeyCombo::Win, XCB_MOD_MASK_4, {}}}};
    unsigned locks_ = XCB_MOD_MASK_LOCK;
};

struct Grab {
    xcb_keycode_t code = 0;
    std::vector<std::uint16_t> masks;
    bool operator==(const Grab&) const = default;
};

struct Taken {
    KeyCombo combo;
    std::function<void()> pressed;
    Grab grab;
};

struct Watched {
    KeyCombo combo;
    std::function<void(bool)> changed;
    bool held = false;
};

// The keyboard is followed only while somebody wants a key.
class Keyboard : public XServer {
public:
    Keyboard()
    {
        // Before this version raw events stay away while a program holds the keyboard.
        constexpr std::uint16_t major = 2, minor = 1;
        if (works() && has(&xcb_input_id))
            usable_ = bool(ask(xcb_input_xi_query_version, xcb_input_xi_query_version_reply, major, minor));
        if (!usable() || !begin_xkb(*this))
            return;
        // Of two layouts the other one comes into use without a new mapping.
        constexpr std::uint16_t state = XCB_XKB_EVENT_TYPE_STATE_NOTIFY,
                                group = XCB_XKB_STATE_PART_GROUP_STATE,
                                mapping =
                                    XCB_XKB_EVENT_TYPE_NEW_KEYBOARD_NOTIFY | XCB_XKB_EVENT_TYPE_MAP_NOTIFY;
        xcb_xkb_select_events_details_t details{.affectState = group, .stateDetails = group};
        xcb_xkb_select_events_aux(connection(), XCB_XKB_ID_USE_CORE_KBD, state | mapping, 0, mapping, 0, 0,
                                  &details);
        xkb_event_ = xcb_get_extension_data(connection(), &xcb_xkb_id)->first_event;
        layout_ = Layout(*this);
    }

    bool usable() const { return usable_ && works(); }

    std::optional<std::list<Taken>::iterator> take(KeyCombo combo, std::function<void()> pressed)
    {
        auto wanted = grab_for(combo);
        if (std::ranges::find(taken_, wanted, &Taken::grab) != taken_.end() || !grab(wanted))
            return std::nullopt;
        if (resting_)
            ungrab(wanted);
        taken_.push_front({combo, std::move(pressed), wanted});
        follow();
        return taken_.begin();
    }

    void let_go(std::list<Taken>::iterator taken)
    {
        ungrab(taken->grab);
        taken_.erase(taken);
        follow();
    }

    std::list<Watched>::iterator watch(KeyCombo combo, std::function<void(bool)> changed)
    {
        watched_.push_front({combo, std::move(changed)});
        follow();
        tell_watchers();
        return watched_.begin();
    }

    void let_go(std::list<Watched>::iterator watched)
    {
        if (watched->held)
            watched->changed(false);
        watched_.erase(watched);
        follow();
    }

    void rest(bool on)
    {
        for (const auto& taken : taken_)
            on ? ungrab(taken.grab) : void(grab(taken.grab));
        see_what_is_down(); // the key that ended the rest may not have been heard of yet
        resting_ = on;
        tell_watchers();
    }

    // Under Wayland nobody tells of a key that is let go at another kind of window. So while one counts as
    // held, the server is asked whether it is. The lock is free meanwhile.
    void look_for_releases(std::unique_lock<std::mutex>& lock, const std::stop_token& end)
    {
        while (!end.stop_requested()) {
            some_are_down_.wait(lock, end, [this] { return down_.any(); });
            some_are_down_.wait_for(lock, end, std::chrono::milliseconds(250), [] { return false; });
            if (auto now = ask(xcb_query_keymap, xcb_query_keymap_reply))
                for (std::size_t code = 0; code < down_.size(); ++code)
                    if (!(now->keys[code / 8] >> (code % 8) & 1))
                        note(code, false);
            tell_watchers();
        }
    }

    void handle(const xcb_generic_event_t& event)
    {
        while (Owned<xcb_generic_event_t>(xcb_poll_for_event(grabber_.connection())))
            ; // what the grabs have kept from others
        if (event.response_type == xkb_event_)
            return follow_layout();
        const auto& raw = reinterpret_cast<const xcb_input_raw_key_press_event_t&>(event);
        if (event.response_type != XCB_GE_GENERIC || raw.detail >= down_.size() ||
            is_known(raw.full_sequence))
            return;
        bool is_press = raw.event_type == XCB_INPUT_RAW_KEY_PRESS;
        if (down_[raw.detail] == is_press)
            return; // it repeats
        note(raw.detail, is_press);
        for (const auto& taken : taken_)
            if (is_press && !resting_ && taken.grab.code == raw.detail &&
                taken.combo.modifiers == layout_.modifiers_among(down_))
                taken.pressed();
        tell_watchers();
    }

private:
    Grab grab_for(KeyCombo combo) const
    {
        return {layout_.code_of(combo.key), layout_.masks_of(combo.modifiers)};
    }

    bool grab(const Grab& wanted)
    {
        if (wanted.code == XCB_GRAB_ANY)
            return false;
        bool all = std::ranges::all_of(wanted.masks, [&](auto mask) {
            return grabber_.happened(xcb_grab_key_checked(grabber_.connection(), false, screen().root, mask,
                                                          wanted.code, XCB_GRAB_MODE_ASYNC,
                                                          XCB_GRAB_MODE_ASYNC));
        });
        if (!all)
            ungrab(wanted);
        return all;
    }

    void ungrab(const Grab& grab)
    {
        for (auto mask : grab.masks)
            grabber_.happened(xcb_ungrab_key_checked(grabber_.connection(), grab.code, screen().root, mask));
    }

    void follow()
    {
        bool wanted = !taken_.empty() || !watched_.empty();
        if (std::exchange(following_, wanted) == wanted)
            return;
        struct {
            xcb_input_event_mask_t head{XCB_INPUT_DEVICE_ALL_MASTER, 1};
            std::uint32_t events = 0;
        } mask;
        if (wanted)
            mask.events = XCB_INPUT_XI_EVENT_MASK_RAW_KEY_PRESS | XCB_INPUT_XI_EVENT_MASK_RAW_KEY_RELEASE;
        xcb_input_xi_select_events(connection(), screen().root, 1, &mask.head);
        see_what_is_down();
    }

    void see_what_is_down()
    {
        auto asked = xcb_query_keymap(connection());
        Owned<xcb_query_keymap_reply_t> now(xcb_query_keymap_reply(connection(), asked, nullptr));
        if (!now)
            return;
        seen_at_ = asked.sequence;
        for (std::size_t code = 0; code < down_.size(); ++code)
            note(code, now->keys[code / 8] >> (code % 8) & 1);
    }

    // What happened before the last look at the keys may be heard of only after it.
    bool is_known(std::uint32_t sequence) const { return static_cast<std::int32_t>(sequence - seen_at_) < 0; }

    void note(std::size_t code, bool is_down)
    {
        if (down_[code] == is_down)
            return;
        down_[code] = is_down;
        pressed_in_rest_[code] = is_down && resting_;
        if (is_down)
            some_are_down_.notify_all();
    }

    void follow_layout()
    {
        layout_ = Layout(*this);
        // Two keys may have changed places: all are let go before any is taken.
        std::vector<Taken*> moved;
        for (auto& taken : taken_)
            if (auto now = grab_for(taken.combo); now != taken.grab) {
                ungrab(std::exchange(taken.grab, now));
                moved.push_back(&taken);
            }
        if (!resting_)
            for (auto* taken : moved)
                grab(taken->grab);
    }

    void tell_watchers()
    {
        for (auto& watched : watched_) {
            auto code = layout_.code_of(watched.combo.key);
            bool held = !resting_ && down_[code] && !pressed_in_rest_[code] &&
                        (watched.combo.modifiers & ~layout_.modifiers_among(down_)) == 0;
            if (std::exchange(watched.held, held) != held)
                watched.changed(held);
        }
    }

    // While its grab is in force, a connection gets no raw events: it would never learn of the release.
    XServer grabber_;
    bool usable_ = false, following_ = false, resting_ = false;
    std::uint8_t xkb_event_ = 0;
    std::uint32_t seen_at_ = 0;
    Layout layout_;
    Keys down_;
    std::condition_variable_any some_are_down_;
    Keys pressed_in_rest_; // until they are let go: they were meant for somebody else
    std::list<Taken> taken_;
    std::list<Watched> watched_;
};

class LinuxKeys final : public GlobalKeys {
public:
    ~LinuxKeys() override
    {
        if (keyboard_)
            keyboard_->hang_up();
    }

    Result<Hold> take(KeyCombo combo, std::function<void()> pressed) override
    {
        std::scoped_lock lock(mutex_);
        if (!connect())
            return said("The keys could not be set.");
        auto taken = keyboard_->take(combo, std::move(pressed));
        if (!taken)
            return taken_already();
        return hold_of(*taken);
    }

    Hold watch(KeyCombo combo, std::function<void(bool)> changed) override
    {
        std::scoped_lock lock(mutex_);
        return connect() ? hold_of(keyboard_->watch(combo, std::move(changed))) : Hold();
    }

    Hold rest() override
    {
        std::scoped_lock lock(mutex_);
        if (!connect())
            return {};
        keyboard_->rest(true);
        return Hold([this] {
            std::scoped_lock lock(mutex_);
            keyboard_->rest(false);
        });
    }

private:
    bool connect()
    {
        if (!keyboard_) {
            keyboard_.emplace();
            listener_ = std::jthread([this] {
                name_thread("pexlo-hotkeys");
                while (auto event = keyboard_->next_event()) {
                    std::scoped_lock lock(mutex_);
                    keyboard_->handle(*event);
                }
            });
            if (is_wayland_session())
                looker_ = std::jthread([this](const std::stop_token& end) {
                    name_thread("pexlo-keys-up");
                    std::unique_lock lock(mutex_);
                    keyboard_->look_for_releases(lock, end);
                });
        }
        return keyboard_->usable();
    }

    Hold hold_of(auto entry)
    {
        return Hold([this, entry] {
            std::scoped_lock lock(mutex_);
            keyboard_->let_go(entry);
        });
    }

    // Also held while a key is told, so that nobody is called after letting go. Waiting for events is not.
    std::mutex mutex_;
    std::optional<Keyboard> keyboard_;
    std::jthread listener_, looker_;
};

}

std::shared_ptr<GlobalKeys> linux_global_keys()
{
    return std::make_shared<LinuxKeys>();
}

}
