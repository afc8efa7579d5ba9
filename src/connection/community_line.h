#pragma once

#include <atomic>

#include "connection/poll_pause.h"
#include "core/core.h"

namespace pexlo {

// The standing line for what happens in the account's communities, while their add-on is installed. Its page
// gets the events as they come, whatever they are.
class CommunityLine {
public:
    explicit CommunityLine(Core& core);
    void begin();

private:
    Milliseconds turn(); // how long to wait before the next one
    Milliseconds poll();
    void tell_page(const std::vector<json>& events, bool reset);

    Core& core_;
    std::atomic<bool> account_left_ = false;
    Bell installed_;

    // Of the loop alone.
    std::optional<std::int64_t> cursor_; // none before an account's first answer
    PollPause pause_;
};

}
