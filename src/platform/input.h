// Keys and the pointer, worked by the program as the person's own hands would: whichever window has the
// keyboard, or lies under the pointer, gets them. Where the desktop allows none of it, nothing happens.
#pragma once

#include <memory>
#include <string_view>

namespace pexlo {

// Types text, whatever the keyboard's layout. When it goes, layout and Caps Lock are as they were before.
class Typist {
public:
    virtual ~Typist() = default;

    // Each is false when the keys were not sent: not while somebody holds Shift, Ctrl or Alt, nor while
    // another window, a launcher, a menu or a lock screen has the keyboard.
    virtual bool type(char32_t character) = 0;
    virtual bool select_all() = 0;
    virtual bool press_tab() = 0;
    virtual bool press_enter() = 0;
};

class Input {
public:
    enum class Button { Left, Middle, Right };

    virtual ~Input() = default;

    // Into that window alone. Null where nothing can be typed.
    virtual std::unique_ptr<Typist> begin_typing(std::uint64_t window) = 0;

    // A key by its place on the keyboard, named as in a browser's KeyboardEvent.code: "KeyA", "ShiftLeft".
    // Unknown names are ignored.
    virtual void set_key(std::string_view code, bool down) = 0;
    virtual void set_button(Button button, bool down) = 0;
    // Lets go of every key and button that these two hold down.
    virtual void release_all() = 0;

    virtual void move_pointer_to(int x, int y) = 0; // in the screen's own pixels
    virtual void move_pointer_by(int right, int down) = 0;
    virtual void turn_wheel(int right, int down) = 0; // notches
};

}
