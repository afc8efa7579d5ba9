// What the service knows of games.
#pragma once

#include "api/client.h"
#include "records/games.h"

namespace pexlo {

Result<GameFacts> api_game_lookup(ApiClient& api, std::string source, std::string external_id);
Result<GameInfo> api_game_get(ApiClient& api, std::string_view slug, Unauthorized unauthorized);

}
