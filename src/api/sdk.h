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

Result<SdkConsent> api_sdk_app(ApiClient& api, const SdkCaller& game);
Result<SdkConsent> api_sdk_grant(ApiClient& api, const SdkCaller& game,
                                 const std::vector<std::string>& modules);
Result<SdkTicket> api_sdk_ticket(ApiClient& api, const SdkCaller& game);
Result<Unlocked> api_sdk_unlock(ApiClient& api, const SdkCaller& game, std::string_view achievement);

}
