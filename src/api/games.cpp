/*
 * Both lookups are a single fetch that returns the record or the error.
 */
#include "api/games.h"

#include "base/text.h"

namespace pexlo {

Result<GameFacts> api_game_lookup(ApiClient& api, std::string source, std::string external_id)
{
    return api.fetch<GameFacts>(
        {.unauthorized = Unauthorized::SignsOut,
         .path = "/game",
         .query = {{"source", std::move(source)}, {"externalId", std::move(external_id)}}});
}

Result<GameInfo> api_game_get(ApiClient& api, std::string_view slug, Unauthorized unauthorized)
{
    // The slug is encoded so that a slash or question mark in it cannot change the path.
    return api.fetch<GameInfo>({.unauthorized = unauthorized, .path = "/app/games/" + url_encode(slug)});
}

}
