/*
 * Each function here turns its arguments into at most one request and passes it to the ApiClient,
 * with fetch where a record is expected back and send where only success matters. No state is kept
 * between calls. The request also says what a refused token means: SignsOut ends the session,
 * IsRejected only returns an error to the caller.
 */
#include "api/device.h"

#include <algorithm>

#include "base/argument.h"

namespace pexlo {

namespace {

// Absent text becomes JSON null, so the key stays in the body instead of going missing.
json or_null(const std::optional<std::string>& text)
{
    return text ? json(*text) : json();
}

}

Result<Profile> api_profile_get(ApiClient& api)
{
    return api.fetch<Profile>({.unauthorized = Unauthorized::SignsOut, .path = "/profile"});
}

Result<Profile> api_profile_of(ApiClient& api, const Secret& token)
{
    // with_token is off because the header already carries the given token; the session's own is
    // not to be sent with it.
    return api.fetch<Profile>({.unauthorized = Unauthorized::SignsOut,
                               .path = "/profile",
                               .headers = {{"Authorization", "Bearer " + std::string(token.reveal())}},
                               .with_token = false});
}

Result<json> api_setup_get(ApiClient& api)
{
    return api.fetch<json>({.unauthorized = Unauthorized::IsRejected, .path = "/app/setup"});
}

Result<E2eMine> api_e2e_me_get(ApiClient& api, Unauthorized unauthorized)
{
    return api.fetch<E2eMine>({.unauthorized = unauthorized, .path = "/app/e2e/me"});
}

Result<> api_presence_post(ApiClient& api, const Presence& presence)
{
    // Clearing is the default: with only one of source and externalId set, the other fields are
    // dropped and the body stays {"clear": true}.
    json body = {{"clear", true}};
    if (presence.source && presence.externalId) {
        body = {{"clear", false},
                {"displayName", or_null(presence.displayName)},
                {"externalId", *presence.externalId},
                {"sdk", nullptr},
                {"source", *presence.source},
                {"startedAt", or_null(presence.startedAt)}};
        if (const auto& sdk = presence.sdk)
            body["sdk"] = {{"app", sdk->app},
                           {"environment", sdk->environment},
                           {"line", sdk->line},
                           {"params", sdk->params}};
    }
    return api.send(
        {.unauthorized = Unauthorized::IsRejected, .method = "POST", .path = "/presence", .body = body});
}

Result<> api_device_wake(ApiClient& api, const std::vector<std::string>& macs)
{
    return api.send({.unauthorized = Unauthorized::IsRejected,
                     .method = "PUT",
                     .path = "/app/device/wake",
                     .body = {{"macs", macs}}});
}

Result<> api_remote_allowed(ApiClient& api, bool allowed)
{
    return api.send({.unauthorized = Unauthorized::IsRejected,
                     .method = "PUT",
                     .path = "/app/remote/allowed",
                     .body = {{"allowed", allowed}}});
}

Result<std::vector<json>> api_link_devices(ApiClient& api)
{
    return api.fetch<std::vector<json>>(
        {.unauthorized = Unauthorized::SignsOut, .path = "/app/link/devices"});
}

Result<LinkRead> api_link_get(ApiClient& api, std::string_view id, const Secret& link_secret, Seconds wait,
                              std::optional<std::string> seen)
{
    // The id becomes part of the path unescaped, so text that is not a UUID ends here with 400 and
    // no request is made.
    if (!is_uuid_text(id))
        return rejected(400);
    // The time-out runs 15 seconds past the capped wait, which leaves a quiet long-poll time to
    // answer: a wait of 60 asks for 15 and times out at 30.
    wait = std::min(wait, Seconds(15));
    Request request{.unauthorized = Unauthorized::IsRejected,
                    .path = "/link/" + std::string(id),
                    .query = {{"wait", std::to_string(wait.count())}},
                    .time_out = wait + Seconds(15),
                    .with_token = link_secret.empty()};
    if (!link_secret.empty())
        request.headers = {{"X-Pexlo-Link", std::string(link_secret.reveal())}};
    if (seen)
        request.query.emplace_back("seen", *std::move(seen));
    return api.fetch<LinkRead>(std::move(request));
}

}
