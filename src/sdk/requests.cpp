/*
 * Builds the service calls made on behalf of a game. They share one request that names the app in
 * its path and carries the caller's stop token, and api.fetch turns the reply into a record or an
 * error.
 */
#include "sdk/requests.h"

#include "base/text.h"

namespace pexlo {

namespace {

// The tail of the path is added as it stands, so a caller must encode whatever in it comes from a
// game, as report_achievement does.
Request request_for(const SdkCaller& game, std::string method, const std::string& below, RequestBody body)
{
    return {.unauthorized = Unauthorized::SignsOut,
            .method = std::move(method),
            .path = "/sdk/apps/" + url_encode(game.app) + below,
            .body = std::move(body),
            .explained = refusals,
            .stop = game.stop};
}

}

Result<SdkConsent> fetch_consent(ApiClient& api, const SdkCaller& game)
{
    auto request = request_for(game, "GET", "", RequestBody());
    // This request has no body, so the environment travels in the query; the others send it in
    // theirs.
    request.query.emplace_back("environment", game.environment);
    return api.fetch<SdkConsent>(std::move(request));
}

Result<SdkConsent> give_consent(ApiClient& api, const SdkCaller& game,
                                const std::vector<std::string>& modules)
{
    return api.fetch<SdkConsent>(
        request_for(game, "PUT", "/grant", {{"environment", game.environment}, {"modules", modules}}));
}

Result<SdkTicket> fetch_ticket(ApiClient& api, const SdkCaller& game)
{
    return api.fetch<SdkTicket>(request_for(game, "POST", "/tickets", {{"environment", game.environment}}));
}

Result<Unlocked> report_achievement(ApiClient& api, const SdkCaller& game, std::string_view achievement)
{
    return api.fetch<Unlocked>(request_for(game, "POST", "/achievements/" + url_encode(achievement),
                                           {{"environment", game.environment}}));
}

}
