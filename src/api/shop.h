// The shop's offers and releases, and the account's add-ons.
#pragma once

#include "api/client.h"
#include "records/modules.h"
#include "records/shop.h"

namespace pexlo {

Result<std::vector<Offer>> api_store_games(ApiClient& api, std::stop_token stop = {});
Result<Offer> api_store_claim(ApiClient& api, std::string_view app);
Result<SignedRelease> api_store_release(ApiClient& api, std::string_view app, std::stop_token stop = {});
Result<PieceKey> api_store_key(ApiClient& api, std::string_view app, std::stop_token stop);
// The address of each piece, by its id.
Result<std::map<std::string, std::string>> api_store_pieces(ApiClient& api, std::string_view app,
                                                            const std::vector<std::string>& ids,
                                                            std::stop_token stop);

// None of these signs out: they are asked beside what the user does, and not everybody is staff.
Result<ModuleCatalog> api_module_catalog(ApiClient& api);
Result<AccountModules> api_modules(ApiClient& api);
Result<ModuleCatalog> api_modules_staff(ApiClient& api);
Result<> api_module_put(ApiClient& api, std::string_view id); // turns it on for the account

}
