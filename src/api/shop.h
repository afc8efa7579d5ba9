// The shop's offers and releases, and the account's add-ons.
#pragma once

#include "api/client.h"
#include "records/modules.h"
#include "records/shop.h"

namespace pexlo {

Result<std::vector<Offer>> api_store_games(ApiClient& api);
Result<SignedRelease> api_store_release(ApiClient& api, std::string_view app);

// None of these signs out: they are asked beside what the user does, and not everybody is staff.
Result<ModuleCatalog> api_module_catalog(ApiClient& api);
Result<AccountModules> api_modules(ApiClient& api);
Result<ModuleCatalog> api_modules_staff(ApiClient& api);
Result<> api_module_put(ApiClient& api, std::string_view id); // turns it on for the account

}
