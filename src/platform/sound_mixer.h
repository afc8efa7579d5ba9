// Several captured sounds as one.
#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <string_view>

namespace pexlo {

// Sounds come in pieces of their own sizes, so each is waited for; but only briefly, since one may have
// paused.
class SoundMixer {
public:
    void add(std::uint32_t source, std::string_view frames);
    void remove(std::uint32_t source); // what it has brought is still mixed

    // Appends the sum of what can be mixed by now, cut off at the loudest sample.
    void take(std::string& frames);

private:
    struct Queue {
        std::string frames;
        bool awaited = true;
    };
    std::map<std::uint32_t, Queue> queues_;
};

}
