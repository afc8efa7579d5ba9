#pragma once

#include <set>

#include "api/client.h"
#include "core/core.h"
#include "records/people.h"

namespace pexlo {

// What friends play: asked for every minute or so, told to the page, and shown as a toast when somebody
// begins.
class Friends {
public:
    explicit Friends(Core& core);
    void begin();

    // For the page: the last answer while it is fresh, else a new one.
    Result<FriendsActivity> activity();
    // The last answer no longer holds.
    void forget() { last_.set(std::nullopt); }

private:
    struct Answer {
        FriendsActivity activity;
        Milliseconds received; // of the clock's uptime
    };

    void refresh();
    bool wants_toasts() const;
    Result<FriendsActivity> fetch(Unauthorized unauthorized);
    void show_who_began(const std::vector<FriendPlaying>& now);

    Core& core_;
    Guarded<std::optional<Answer>> last_;
    // Who played what since when, as of the last look; none when the next look is a first one.
    Guarded<std::optional<std::set<std::string>>> seen_;
    Bell toasts_switched_on_;
};

}
