// X knows keys, not characters. A character is typed by the key that gives it in the person's layout; one
// that the layout lacks is put on an unused key for a moment.
#include "platform/linux/typist.h"

#include <algorithm>
#include <chrono>
#include <thread>
#include <vector>

#include <xcb/xtest.h>

#include "platform/linux/keymap.h"

namespace pexlo {

namespace {

using namespace std::chrono_literals;
using Moment = std::chrono::steady_clock::time_point;

// Programs look a key up when they come to it, not when it was pressed: its meaning must stand for a while.
constexpr auto before_lent_key = 10ms, after_lent_key = 250ms;

constexpr xcb_keycode_t tab_key = 23, enter_key = 36, a_key = 38;
constexpr xcb_keycode_t last_writing_key = 61;                    // of the block of digits, letters and signs
constexpr xcb_keycode_t other_writing_keys[] = {65, 94, 97, 132}; // space, and those that few keyboards have

// Keys that are pressed in this order and let go in the opposite one.
using Chord = std::vector<xcb_keycode_t>;

class XTypist final : public Typist {
public:
    explicit XTypist(xcb_window_t window) : window_(window) {}

    bool begin()
    {
        if (!server_.works() || !server_.has(&xcb_test_id) || !begin_xkb(server_) || !read_layout())
            return false;
        // The server changes to a keyboard's own layout at its first key, and ours is a keyboard of its own.
        if (!unused_.empty() && !(send({unused_.front().key}) && read_layout()))
            return false;
        xcb_create_window(server_.connection(), 0, never_shown_, server_.screen().root, 0, 0, 1, 1, 0,
                          XCB_WINDOW_CLASS_INPUT_ONLY, XCB_COPY_FROM_PARENT, 0, nullptr);
        auto state = keyboard_state(server_);
        caps_lock_ = state && (state->lockedMods & XCB_MOD_MASK_LOCK);
        if (caps_lock_)
            set_caps_lock(false);
        return true;
    }

    ~XTypist() override
    {
        for (auto& lent : unused_)
            if (lent.character) {
                std::this_thread::sleep_until(lent.struck + after_lent_key);
                set_symbol(lent.key, XKB_KEY_NoSymbol);
            }
        if (caps_lock_)
            set_caps_lock(true);
        arrived();
    }

    bool type(char32_t character) override
    {
        auto state = keyboard_state(server_);
        if (!state)
            return false;
        auto chord = chord_for(character, *state);
        return chord && !is_down(chord->back()) ? strike(*chord) : type_on_lent_key(character);
    }

    bool select_all() override
    {
        auto state = keyboard_state(server_);
        auto control = key_of(XKB_KEY_Control_L);
        if (!state || !control)
            return false;
        // With a layout of another script programs go by the key's place.
        auto key = chord_for('a', *state).value_or(Chord{a_key}).back();
        if (!is_down(key))
            return strike({*control, key});
        auto shift = key_of(XKB_KEY_Shift_L), home = key_of(XKB_KEY_Home), end = key_of(XKB_KEY_End);
        return shift && home && end && strike({*end}) && strike({*shift, *home});
    }

    bool press_tab() override { return strike({tab_key}); }
    bool press_enter() override { return strike({enter_key}); }

private:
    struct UnusedKey {
        xcb_keycode_t key;
        char32_t character = 0;
        Moment struck;
    };

    bool read_layout()
    {
        layout_ = read_keymap(server_);
        if (!layout_)
            return false;
        unused_.clear();
        for (unsigned key = 255; key > last_writing_key; --key)
            if (xkb_keymap_num_layouts_for_key(layout_.get(), key) == 0)
                unused_.push_back({.key = static_cast<xcb_keycode_t>(key)});
        return true;
    }

    // Not while somebody holds Shift, Ctrl or Alt: every key would be another.
    bool is_free() const
    {
        auto state = keyboard_state(server_);
        // Such a window never gets the keyboard, but learns whether another has taken it.
        auto grab = server_.ask(xcb_grab_keyboard, xcb_grab_keyboard_reply, false, never_shown_,
                                XCB_CURRENT_TIME, XCB_GRAB_MODE_ASYNC, XCB_GRAB_MODE_ASYNC);
        return state && (state->baseMods | state->latchedMods) == 0 && grab &&
               grab->status != XCB_GRAB_STATUS_ALREADY_GRABBED && window_has_keyboard();
    }

    // What the window manager calls the active window is so a moment later than keys go there.
    bool window_has_keyboard() const
    {
        auto focus = server_.ask(xcb_get_input_focus, xcb_get_input_focus_reply);
        xcb_window_t at = focus ? focus->focus : XCB_NONE;
        while (at > XCB_INPUT_FOCUS_POINTER_ROOT && at != window_) {
            auto around = server_.ask(xcb_query_tree, xcb_query_tree_reply, at);
            at = around ? around->parent : XCB_NONE;
        }
        return at == window_;
    }

    // The server drops the press of a key that is down, as that for push-to-talk may be.
    bool is_down(xcb_keycode_t key) const
    {
        auto keys = server_.ask(xcb_query_keymap, xcb_query_keymap_reply);
        return keys && (keys->keys[key / 8] >> (key % 8) & 1);
    }

    void set_caps_lock(bool on) const
    {
        xcb_xkb_latch_lock_state(server_.connection(), XCB_XKB_ID_USE_CORE_KBD, XCB_MOD_MASK_LOCK,
                                 on ? XCB_MOD_MASK_LOCK : 0, false, 0, 0, false, 0);
    }

    std::optional<xcb_keycode_t> key_of(xkb_keysym_t symbol) const
    {
        for (unsigned key = 8; key <= 255; ++key) {
            const xkb_keysym_t* symbols = nullptr;
            if (xkb_keymap_key_get_syms_by_level(layout_.get(), key, 0, 0, &symbols) == 1 &&
                *symbols == symbol)
                return static_cast<xcb_keycode_t>(key);
        }
        return std::nullopt;
    }

    // Tries the keys out on a model of the keyboard: plain, with Shift, with AltGr, with both.
    std::optional<Chord> chord_for(char32_t character, const xcb_xkb_get_state_reply_t& now) const
    {
        auto shift = key_of(XKB_KEY_Shift_L), third = key_of(XKB_KEY_ISO_Level3_Shift);
        std::vector<Chord> held = {{}};
        if (shift)
            held.push_back({*shift});
        if (shift && third)
            held.insert(held.end(), {{*third}, {*shift, *third}});

        Chord writing(std::begin(other_writing_keys), std::end(other_writing_keys));
        for (xcb_keycode_t key = last_writing_key; key >= 10; --key)
            writing.insert(writing.begin(), key);

        for (auto& chord : held) {
            Counted<xkb_state> model(xkb_state_new(layout_.get()));
            xkb_state_update_mask(model.get(), 0, 0, now.lockedMods, 0, 0, now.group);
            for (auto key : chord)
                xkb_state_update_key(model.get(), key, XKB_KEY_DOWN);
            for (auto key : writing)
                if (xkb_state_key_get_utf32(model.get(), key) == character) {
                    chord.push_back(key);
                    return chord;
                }
        }
        return std::nullopt;
    }

    bool type_on_lent_key(char32_t character)
    {
        if (unused_.empty())
            return false;
        auto lent = std::ranges::find(unused_, character, &UnusedKey::character);
        if (lent == unused_.end()) {
            lent = std::ranges::min_element(unused_, {}, &UnusedKey::struck);
            if (lent->character)
                std::this_thread::sleep_until(lent->struck + after_lent_key);
            lent->character = character;
            set_symbol(lent->key, character < 0x100 ? character : 0x01000000 | character);
            arrived();
            std::this_thread::sleep_for(before_lent_key);
        }
        bool sent = strike({lent->key});
        lent->struck = std::chrono::steady_clock::now();
        return sent;
    }

    void set_symbol(xcb_keycode_t key, xcb_keysym_t symbol) const
    {
        // Twice: of a lone capital letter the server would make a key for the small one.
        xcb_keysym_t plain_and_shifted[] = {symbol, symbol};
        xcb_change_keyboard_mapping(server_.connection(), 1, key, 2, plain_and_shifted);
    }

    // The server hears nobody else meanwhile, so the keyboard goes nowhere between the look and the keys.
    bool strike(const Chord& chord) const
    {
        xcb_grab_server(server_.connection());
        bool sent = is_free() && send(chord);
        xcb_ungrab_server(server_.connection());
        return arrived() && sent;
    }

    bool send(const Chord& chord) const
    {
        for (auto key : chord)
            send_device_event(server_, XCB_KEY_PRESS, key);
        for (auto key = chord.rbegin(); key != chord.rend(); ++key)
            send_device_event(server_, XCB_KEY_RELEASE, *key);
        return arrived();
    }

    // Waits until the server has done all that it was told.
    bool arrived() const { return server_.ask(xcb_get_input_focus, xcb_get_input_focus_reply) != nullptr; }

    XServer server_;
    const xcb_window_t window_;
    const xcb_window_t never_shown_ = xcb_generate_id(server_.connection());
    Counted<xkb_keymap> layout_;
    std::vector<UnusedKey> unused_;
    bool caps_lock_ = false; // was on
};

}

std::unique_ptr<Typist> linux_typist(std::uint64_t window)
{
    auto typist = std::make_unique<XTypist>(static_cast<xcb_window_t>(window));
    return typist->begin() ? std::move(typist) : nullptr;
}

void send_device_event(const XServer& server, std::uint8_t type, std::uint8_t detail, int x, int y)
{
    auto narrow = [](int value) { return static_cast<std::int16_t>(std::clamp(value, -32768, 32767)); };
    xcb_test_fake_input(server.connection(), type, detail, XCB_CURRENT_TIME, XCB_NONE, narrow(x), narrow(y),
                        0);
}

}
