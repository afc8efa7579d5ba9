// Calls between two people. Sound and connection live in the page of the call's window; here is what outlives
// windows: who rings, which call is on, and the signals that came before their window.
#pragma once

#include <deque>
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

    void take(const CallSignal& signal); // from the other side; may wait for the service
    Result<> answer(const std::string& call_id, bool accept);

    // What the call's page does.
    CallDrain drain(const std::string& username);
    void set_active(const std::string& username, const std::optional<std::string>& call_id);
    void note_invited(const std::string& call_id);
    void note_recorded(const std::string& call_id);

    void window_closed(std::string_view label);
    void hang_up_before_the_end();
    void hang_up_before_signing_out();
    void forget_account();

private:
    struct Call {
        std::string username, id;
        // The caller writes the call into the conversation; we do it for a page that is closed before.
        bool record_owed = false;
        std::optional<Milliseconds> accepted_at;
    };
    struct Queued {
        Milliseconds came;
        CallSignal signal;
    };
    struct State {
        std::optional<CallToast> ringing;
        std::optional<Call> accepted; // until its window has taken it over
        std::optional<Call> active;
        std::map<std::string, std::deque<Queued>> queues; // by sender
    };

    void ring(const CallSignal& invitation);
    void watch_ringing(const CallToast& call);
    bool rings(const std::string& call_id);
    bool end_ringing(const std::string& username, const std::string& call_id);
    void drop_prepared_window(const std::string& username);
    void pass_on(const CallSignal& signal);
    void emit_to_window(const std::string& username, std::string_view event, std::string_view payload);
    void tell_active(const std::string& username, bool active);
    void hang_up(const Call& call);
    void send(const std::string& to, const std::string& call_id, const std::string& kind);

    Core& core_;
    Guarded<State> state_;
};

void make_calls(Core& core);
void begin_calls(Core& core);
void add_call_commands(Commands& commands);

}
