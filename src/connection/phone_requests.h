#pragma once

#include <atomic>
#include <map>

#include "connection/connection.h"
#include "records/remote.h"

namespace pexlo {

// What the account's phone asks of this PC: to start or close a game, to switch Pexlo Link. The service only
// carries the request: nothing is done unless the account's own key signed it, for this PC, just now, once.
// What came and how it ended is written to "remote.log".
class PhoneRequests {
public:
    explicit PhoneRequests(Core& core) : core_(core) {}

    // What was asked before is refused: the last run may have seen it.
    void accept_from_now() { began_ = core_.clock->uptime(); }
    // One at a time.
    void take(const CallSignal& signal);

private:
    // Each gives the word that the phone gets.
    std::string_view judge(const RemoteEnvelope& envelope);
    std::string_view switch_link(LinkWish::Action action);
    std::string_view play_or_stop(const RemoteRequest& request);

    bool is_for_this_pc(const RemoteEnvelope& envelope);
    bool is_new(const RemoteRequest& request);
    void tell(std::string text);
    void log(std::string text);

    Core& core_;
    std::atomic<Milliseconds> began_ = Milliseconds(0);
    std::map<std::string, std::int64_t> nonces_; // and when each was made
};

}
