/*
 * Lets a test play the keyboard: press() calls the function given to take(), and hold() tells a
 * watch that its combination goes down or up. Both kinds sit in guarded maps under the
 * combination's text until their Hold is let go. A Hold refers to this object and must go before
 * it.
 */
#pragma once

#include <atomic>
#include <map>
#include <set>

#include "base/guarded.h"
#include "platform/global_keys.h"

namespace pexlo {

// A keyboard that the test presses. Combinations are named by their texts: "Alt+F8".
class FakeGlobalKeys final : public GlobalKeys {
public:
    Result<Hold> take(KeyCombo combo, std::function<void()> pressed) override
    {
        auto text = combo_text(combo);
        if (of_other_programs.contains(text) || !taken_.lock()->emplace(text, std::move(pressed)).second)
            return taken_already();
        return Hold([this, text] { taken_.lock()->erase(text); });
    }
    Hold watch(KeyCombo combo, std::function<void(bool)> changed) override
    {
        auto text = combo_text(combo);
        watched_.lock()->insert_or_assign(text, Watch{std::move(changed)});
        return Hold([this, text] {
            // Tells the end to a watch that is still held, so it has to come before the entry is
            // erased.
            hold(text, false);
            watched_.lock()->erase(text);
        });
    }

    Hold rest() override
    {
        resting_ = true;
        return Hold([this] { resting_ = false; });
    }

    // False when nobody has taken it.
    bool press(const std::string& text)
    {
        if (resting_)
            return false;
        // A copy, so that the function runs without the lock and may itself take or let go of a
        // key.
        auto taken = taken_.copy();
        if (taken.contains(text))
            taken[text]();
        return taken.contains(text);
    }
    void hold(const std::string& text, bool held)
    {
        auto watched = watched_.lock();
        // While resting, going down is swallowed but going up gets through, so a watch does not
        // stay held.
        if (auto watch = watched->find(text); watch != watched->end() && !(held && resting_))
            if (std::exchange(watch->second.held, held) != held)
                watch->second.changed(held);
    }

    std::set<std::string> of_other_programs;

private:
    struct Watch {
        std::function<void(bool)> changed;
        bool held = false;
    };
    Guarded<std::map<std::string, std::function<void()>>> taken_;
    Guarded<std::map<std::string, Watch>> watched_;
    std::atomic<bool> resting_ = false;
};

}
