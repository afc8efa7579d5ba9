#pragma once

#include "base/record.h"

namespace pexlo {

struct ConsentAsk {
    std::string app, environment, gameTitle;
    std::optional<std::string> coverUrl;
    std::vector<std::string> modules;
    RECORD(ConsentAsk, app, environment, gameTitle, coverUrl, modules)
};

struct SdkConsent {
    std::string app;
    std::optional<std::string> gameTitle, coverUrl;
    std::vector<std::string> modules;
    std::optional<std::vector<std::string>> granted;
    std::optional<std::string> playerId;
    RECORD_CITED(SdkConsent, "Consent", app, DEFAULTED(gameTitle), DEFAULTED(coverUrl), DEFAULTED(modules),
                 DEFAULTED(granted), DEFAULTED(playerId))
};

struct SdkTicket {
    std::string ticket, expiresAt;
    RECORD_CITED(SdkTicket, "Ticket", ticket, expiresAt)
};

struct SdkUnlocked {
    bool unlocked = false, firstTime = false;
    RECORD_CITED(SdkUnlocked, "Unlocked", DEFAULTED(unlocked), DEFAULTED(firstTime))
};
}
