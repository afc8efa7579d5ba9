// What a game that talks to Pexlo needs of the service.
#pragma once

#include "api/client.h"
#include "records/sdk.h"

namespace pexlo {

// The game for which the service is asked.
struct SdkCaller {
    std::string app, environment;
    std::stop_token stop;
};

Result<SdkConsent> fetch_consent(ApiClient& api, const SdkCaller& game);
Result<SdkConsent> give_consent(ApiClient& api, const SdkCaller& game,
                                const std::vector<std::string>& modules);
Result<SdkTicket> fetch_ticket(ApiClient& api, const SdkCaller& game);
Result<Unlocked> report_achievement(ApiClient& api, const SdkCaller& game, std::string_view achievement);

}
