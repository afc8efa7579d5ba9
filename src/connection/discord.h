#pragma once

#include "connection/discord_client.h"

namespace pexlo {

// Shows the game being played in Discord, for those who want that. There is a connection only while there is
// something to show.
class Discord {
public:
    explicit Discord(Core& core);
    // With the application that Discord knows this program as. Without one nothing ever connects.
    void begin(std::string application);

private:
    json wanted(); // the activity; null: nothing
    Milliseconds turn();
    bool show(json activity);
    void lose_connection();

    Core& core_;
    Bell changed_;

    // Of the loop alone. Times are the clock's uptime.
    std::string application_;
    std::optional<DiscordClient> client_;
    json shown_;
    Milliseconds next_sending_{0}, next_connecting_{0};
    bool takes_names_ = true; // older versions of Discord refuse an activity that has a name
};

// PEXLO_DISCORD_CLIENT_ID of the environment, else of the build.
std::string discord_application();

}
