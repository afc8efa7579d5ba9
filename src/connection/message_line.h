#pragma once

#include <atomic>
#include <mutex>

#include "base/guarded.h"
#include "connection/phone_requests.h"
#include "connection/poll_pause.h"
#include "core/core.h"
#include "records/chat.h"

namespace pexlo {

// The PC's standing line to the service: messages, calls and the phone's requests come in through it as soon
// as they are there, and so does the news that this PC was signed out.
class MessageLine {
public:
    explicit MessageLine(Core& core);
    void begin();

    // The chat with them could not be read: it is, once the service has answered here.
    void read_again(std::string username) { unreadable_.lock()->push_back(std::move(username)); }

private:
    bool tell_about_pc();
    bool tell_about_phone();

    Milliseconds turn(); // how long to wait before the next one
    Milliseconds fetch_inbox();
    bool note_answer();
    void set_up_keys();
    Milliseconds poll();
    void tell_all_chats(); // to read again
    void tell_unreadable_chats();
    std::vector<ChatMessage> take_messages(std::vector<ChatMessage> messages); // gives them opened
    void take_signals(std::vector<CallSignal> signals);

    Core& core_;
    std::mutex telling_; // one after the other, and each says what is set by then
    std::atomic<bool> account_left_ = false;
    Guarded<std::vector<std::string>> unreadable_;

    // Of the loop alone.
    struct Cursors {
        std::int64_t messages = 0, signals = 0;
    };
    std::optional<Cursors> cursors_; // none before an account's first answer
    Milliseconds next_reading_{0};   // of unreadable chats, by the uptime
    PollPause pause_;
    int reports_ = 0; // of this PC, that the service did not hear
    PhoneRequests phone_;
};

}
