// Games that talk to Pexlo.
#pragma once

#include "base/record.h"

namespace pexlo {

// What a game may do, and what the player has allowed.
struct SdkConsent {
    std::string app;
    std::optional<std::string> gameTitle, coverUrl;
    std::vector<std::string> modules;
    std::optional<std::vector<std::string>> granted; // none: the player was never asked
    std::optional<std::string> playerId;
    RECORD_CITED(SdkConsent, "Consent", app, DEFAULTED(gameTitle), DEFAULTED(coverUrl), DEFAULTED(modules),
                 DEFAULTED(granted), DEFAULTED(playerId))
};

struct ConsentAsk {
    std::string app, environment, gameTitle;
    std::optional<std::string> coverUrl;
    std::vector<std::string> modules;
    RECORD(ConsentAsk, app, environment, gameTitle, coverUrl, modules)
};

struct SdkTicket {
    Secret ticket;
    std::string expiresAt;
    RECORD_CITED(SdkTicket, "Ticket", ticket, expiresAt)
};

struct Unlocked {
    bool unlocked = false, firstTime = false;
    RECORD(Unlocked, DEFAULTED(unlocked), DEFAULTED(firstTime))
};

}
