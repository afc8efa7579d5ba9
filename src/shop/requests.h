// What the shop asks of the service.
#pragma once

#include "api/client.h"
#include "records/shop.h"

namespace pexlo {

Result<std::vector<Offer>> fetch_offers(ApiClient& api, std::stop_token stop = {});
Result<Offer> claim_game(ApiClient& api, std::string_view app);
Result<SignedRelease> fetch_release(ApiClient& api, std::string_view app, std::stop_token stop);
Result<PieceKey> fetch_piece_key(ApiClient& api, std::string_view app, std::stop_token stop);
// The address of each piece, by its id.
Result<std::map<std::string, std::string>> fetch_piece_addresses(ApiClient& api, std::string_view app,
                                                                 const std::vector<std::string>& ids,
                                                                 std::stop_token stop);

}
