#pragma once

#include <atomic>
#include <mutex>

#include "connection/connection.h"

namespace pexlo {

// Tells the service what the person plays, for their friends to see, as far as the settings allow it. Nobody
// waits for it and nobody hears when it fails: the next message says it again.
class PresenceReports {
public:
    explicit PresenceReports(Core& core);
    void begin(); // the loops that keep what is shown fresh

    // These return at once.
    void tell_game();
    void set_sdk(std::optional<SdkPresence> presence);
    void set_activity(std::optional<std::string> kind);

    // Says again whether friends may see anything, and which game, unless the service accepted that already.
    // Waits for the answer.
    void repeat_choice();

private:
    bool shares() const;
    void tell_choice();
    void send_game();
    void send_activity();
    std::optional<json> shown_game();

    Core& core_;
    Guarded<std::optional<SdkPresence>> sdk_;
    Guarded<std::optional<std::string>> activity_; // "VOICE", "SHARING"
    std::atomic<bool> sdk_push_waits_ = false;

    // One message after the other, and each says what is true by then: two quick changes must not arrive the
    // wrong way round.
    std::mutex sending_, sending_activity_;
    // Whether the service accepted the present choice. Hiding counts as known until it is chosen: who never
    // shared has nothing to be forgotten.
    std::atomic<bool> share_known_ = false, hide_known_ = true;
    std::atomic<bool> game_known_ = true; // one that was hidden or has ended must not stay there
};

}
