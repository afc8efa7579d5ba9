#include "api/shop.h"

#include "base/text.h"

namespace pexlo {

Result<std::vector<Offer>> api_store_games(ApiClient& api)
{
    return api.fetch<std::vector<Offer>>({.path = "/store/games", .explained = refusals});
}

Result<SignedRelease> api_store_release(ApiClient& api, std::string_view app)
{
    return api.fetch<SignedRelease>(
        {.path = "/store/apps/" + url_encode(app) + "/release", .explained = refusals});
}

Result<ModuleCatalog> api_module_catalog(ApiClient& api)
{
    return api.fetch<ModuleCatalog>(
        {.path = "/modules/catalog.json", .with_token = false, .keep_session = true});
}

Result<AccountModules> api_modules(ApiClient& api)
{
    return api.fetch<AccountModules>({.path = "/app/modules", .time_out = Seconds(5), .keep_session = true});
}

Result<ModuleCatalog> api_modules_staff(ApiClient& api)
{
    auto catalog = TRY(api.fetch<ModuleCatalog>(
        {.path = "/app/modules/staff", .time_out = Seconds(10), .keep_session = true}));
    for (auto& module : catalog.modules)
        module.staff = true;
    return catalog;
}

Result<> api_module_put(ApiClient& api, std::string_view id)
{
    return api.send({.method = "PUT",
                     .path = "/app/modules/" + url_encode(id),
                     .time_out = Seconds(5),
                     .keep_session = true});
}

}
