// Calls between two people. Sound and connection live in the page of the call's window; here is what outlives
// windows: who rings, which call is on, the signals that came before their window, and how a call ends. The
// page only says that it is over; what the other side and the conversation hear of that comes from here.
#pragma once

#include <deque>
#include <future>
#include <map>

#include "calls/tones.h"
#include "calls/voice_keys.h"
#include "core/commands.h"
#include "records/chat.h"

namespace pexlo {

class Calls {
public:
    explicit Calls(Core& core) : keys(core), core_(core) {}

    VoiceKeys keys;

    std::optional<CallToast> ringing() { return state_.lock()->ringing; }
    std::optional<std::string> talking_to();

    Result<> open(const std::string& username, const std::string& mode); // "voice" or "share"
    void take(const CallSignal& signal); // from the other side; may wait for the service
    Result<> answer(const std::string& call_id, bool accept);

    // What the call's page does.
    CallDrain drain(const std::string& username);
    // Without a call's id the call is over.
    void set_active(const std::string& username, const std::optional<std::string>& call_id);
    void note_connected(); // the two hear each other
    // To the other side. What the service does not take is said again, as long as the call is on.
    Result<> say(const std::string& to, const std::string& call_id, const std::string& kind,
                 const std::optional<std::string>& payload);

    void window_closed(std::string_view label);
    void hang_up_before_the_end();
    void hang_up_before_signing_out();
    void forget_account();

private:
    struct Call {
        std::string username, id;
        bool incoming = false, answered = false;
        // Of a call from here: valid once the invitation was said, ready when it has gone out.
        std::shared_future<void> invited;
        std::optional<Milliseconds> connected_at;
        std::string ended_with; // the other side's last word, "hangup" or "busy"

        void hear(std::string_view kind);
    };
    struct Queued {
        Milliseconds came;
        CallSignal signal;
    };
    struct Wish {
        std::string username, mode;
        Milliseconds came;
    };
    struct State {
        std::optional<CallToast> ringing;
        std::string rang;             // the last call that rang: its invitation may come once more
        std::optional<Call> accepted; // until its window has taken it over
        std::optional<Call> active;
        std::map<std::string, std::deque<Queued>> queues; // by sender
        Wish wanted;                                      // of a window that was there already
    };

    enum class Attempts { One, Several };

    void ring(const CallSignal& invitation);
    void watch_ringing(CallToast call);
    void turn_away(const CallToast& call);
    bool rings(const std::string& call_id);
    bool end_ringing(const std::string& username, const std::string& call_id);
    void drop_prepared_window(const std::string& username);
    void pass_on(const CallSignal& signal);
    template <class Payload>
    void emit_to_window(const std::string& username, const Event<Payload>& event, const Payload& payload);
    void tell_active(const std::string& username, bool active);
    void finish(const Call& call, Attempts attempts = Attempts::Several);

    Core& core_;
    Guarded<State> state_;
};

void make_calls(Core& core);
void begin_calls(Core& core);
void add_call_commands(Commands& commands);

}
