#pragma once

#include "core/core.h"

namespace pexlo {

// Sends finished play sessions to the service, and asks for a rating of what was played when there is nothing
// left to send. A session stays in the store until the service has answered, so none is lost; the service
// knows one that comes twice by its reference.
class SessionReports {
public:
    explicit SessionReports(Core& core);
    void begin();
    void send_soon(); // in place of the rest of the present wait
    // Before the account leaves and its history is deleted: what waits, and what is being played just now.
    void send_last();

private:
    enum class Sent { All, Offline, SignedOut };

    void run();
    Sent send_all(Milliseconds end = Milliseconds::max()); // of the uptime, for what is refused
    void note(bool reachable);
    void ask_for_rating();

    Core& core_;
    Bell soon_;
};

}
