/*
 * Records what is done with keys and pointer so that a test can check it. Keys and buttons go
 * through set(), which appends to done and keeps held up to date, while pointer moves and the
 * wheel are appended to done alone. Typing takes another way: a typist passes each piece to
 * on_typed and leaves done and held untouched.
 */
#pragma once

#include <functional>
#include <set>
#include <string>
#include <vector>

#include <fmt/format.h>

#include "base/guarded.h"
#include "base/text.h"
#include "platform/input.h"

namespace pexlo {

class FakeInput final : public Input {
public:
    std::unique_ptr<Typist> begin_typing(std::uint64_t) override
    {
        return std::make_unique<FakeTypist>(*this);
    }

    void set_key(std::string_view code, bool down) override { set(std::string(code), down); }
    // The enum's number names the button: Left is 0, so pressing it notes "button 0 down".
    void set_button(Button button, bool down) override
    {
        set(fmt::format("button {}", static_cast<int>(button)), down);
    }
    // Empties held in one go, without an "up" line in done.
    void release_all() override { held.set({}); }
    void move_pointer_to(int x, int y) override { done.lock()->push_back(fmt::format("to {} {}", x, y)); }
    void move_pointer_by(int x, int y) override { done.lock()->push_back(fmt::format("by {} {}", x, y)); }
    void turn_wheel(int x, int y) override { done.lock()->push_back(fmt::format("wheel {} {}", x, y)); }

    Guarded<std::vector<std::string>> done; // "KeyA down", "button 0 up", "to 3 4", "by 1 0", "wheel 0 1"
    Guarded<std::set<std::string>> held;    // "KeyA", "button 0"
    // Hears what is typed: one character, "<all>", "<tab>" or "<enter>".
    std::function<void(const std::string&)> on_typed = [](const std::string&) {};

private:
    struct FakeTypist final : Typist {
        explicit FakeTypist(FakeInput& input) : input(input) {}

        bool type(char32_t character) override
        {
            std::string text;
            append_char(text, character);
            return send(text);
        }
        bool select_all() override { return send("<all>"); }
        bool press_tab() override { return send("<tab>"); }
        bool press_enter() override { return send("<enter>"); }
        bool send(const std::string& keys)
        {
            // Runs within the caller's type() or press, before the true that says the keys were
            // sent.
            input.on_typed(keys);
            return true;
        }

        FakeInput& input;
    };

    void set(const std::string& name, bool down)
    {
        // Noted even when the key was down already; held is a set, so one release undoes repeated
        // presses.
        done.lock()->push_back(name + (down ? " down" : " up"));
        if (down)
            held.lock()->insert(name);
        else
            held.lock()->erase(name);
    }
};

}
