// This PC at the service: the account that it belongs to, what is played on it, and its links to other
// devices.
#pragma once

#include "api/client.h"
#include "records/app.h"
#include "records/e2e.h"
#include "records/link.h"

namespace pexlo {

Result<Profile> api_profile_get(ApiClient& api);
Result<Profile> api_profile_of(ApiClient& api, const Secret& token); // one that is not yet the session's
Result<json> api_setup_get(ApiClient& api);
Result<E2eMine> api_e2e_me_get(ApiClient& api, Unauthorized unauthorized);

// What a game reports of itself.
struct PresenceSdk {
    std::string app, environment, line;
    json params = json::object();
};

struct Presence {
    std::optional<std::string> source, externalId; // without one of them: nothing is played
    std::optional<std::string> displayName, startedAt;
    std::optional<PresenceSdk> sdk;
};

Result<> api_presence_post(ApiClient& api, const Presence& presence); // signs nobody out

// The network addresses by which the phone can wake this PC.
Result<> api_device_wake(ApiClient& api, const std::vector<std::string>& macs);
Result<> api_remote_allowed(ApiClient& api, bool allowed);
Result<std::vector<json>> api_link_devices(ApiClient& api);

// Waits up to `wait` (at most 15 seconds) for the link's state to differ from `seen`. Without the link's
// secret the session is shown.
Result<LinkRead> api_link_get(ApiClient& api, std::string_view id, const Secret& link_secret, Seconds wait,
                              std::optional<std::string> seen);

}
