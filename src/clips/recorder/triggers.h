// What asks for a clip or a screenshot without the page: the two keys, and Medal's saving a clip of its own.
#pragma once

#include "clips/recorder/saver.h"
#include "platform/hold.h"

namespace pexlo {

class Triggers {
public:
    struct KeyErrors {
        std::optional<std::string> clip, screenshot;
    };

    Triggers(Core& core, Recorder& recorder, Saver& saver);
    void begin() { take_keys(); }

    // Tries again first: whoever had a key may have let go of it since.
    KeyErrors key_errors();

private:
    void take_keys();
    void follow_account();
    std::optional<std::string> take_key(std::string_view text, Result<NewClip> (Saver::*save)());
    void follow_medal();

    Core& core_;
    Recorder& recorder_;
    Saver& saver_;

    std::mutex taking_keys_;
    std::vector<Hold> keys_;
    bool ended_ = false;
    KeyErrors key_errors_;

    // The recorder's thread alone touches these.
    bool signed_in_ = false;
    Milliseconds next_look_at_medal_{0};
    std::optional<std::int64_t> newest_of_medal_;
};

}
