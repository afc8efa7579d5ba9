#include "api/shop.h"

#include "base/text.h"

namespace pexlo {

namespace {

std::string app_path(std::string_view app, const char* what)
{
    return "/store/apps/" + url_encode(app) + "/" + what;
}

}

Result<std::vector<Offer>> api_store_games(ApiClient& api, std::stop_token stop)
{
    return api.fetch<std::vector<Offer>>({.unauthorized = Unauthorized::SignsOut,
                                          .path = "/store/games",
                                          .explained = refusals,
                                          .stop = stop});
}

Result<Offer> api_store_claim(ApiClient& api, std::string_view app)
{
    return api.fetch<Offer>({.unauthorized = Unauthorized::SignsOut,
                             .method = "POST",
                             .path = app_path(app, "claim"),
                             .explained = refusals});
}

Result<SignedRelease> api_store_release(ApiClient& api, std::string_view app, std::stop_token stop)
{
    return api.fetch<SignedRelease>({.unauthorized = Unauthorized::SignsOut,
                                     .path = app_path(app, "release"),
                                     .explained = refusals,
                                     .stop = stop});
}

Result<PieceKey> api_store_key(ApiClient& api, std::string_view app, std::stop_token stop)
{
    return api.fetch<PieceKey>({.unauthorized = Unauthorized::SignsOut,
                                .path = app_path(app, "key"),
                                .explained = refusals,
                                .stop = stop});
}

Result<std::map<std::string, std::string>> api_store_pieces(ApiClient& api, std::string_view app,
                                                            const std::vector<std::string>& ids,
                                                            std::stop_token stop)
{
    return api.fetch<std::map<std::string, std::string>>({.unauthorized = Unauthorized::SignsOut,
                                                          .method = "POST",
                                                          .path = app_path(app, "pieces"),
                                                          .body = {{"pieces", ids}},
                                                          .explained = refusals,
                                                          .stop = stop});
}

Result<ModuleCatalog> api_module_catalog(ApiClient& api)
{
    return api.fetch<ModuleCatalog>(
        {.unauthorized = Unauthorized::IsRejected, .path = "/modules/catalog.json", .with_token = false});
}

Result<AccountModules> api_modules(ApiClient& api)
{
    return api.fetch<AccountModules>(
        {.unauthorized = Unauthorized::IsRejected, .path = "/app/modules", .time_out = Seconds(5)});
}

Result<ModuleCatalog> api_modules_staff(ApiClient& api)
{
    auto catalog = TRY(api.fetch<ModuleCatalog>(
        {.unauthorized = Unauthorized::IsRejected, .path = "/app/modules/staff", .time_out = Seconds(10)}));
    for (auto& module : catalog.modules)
        module.staff = true;
    return catalog;
}

Result<> api_module_put(ApiClient& api, std::string_view id)
{
    return api.send({.unauthorized = Unauthorized::IsRejected,
                     .method = "PUT",
                     .path = "/app/modules/" + url_encode(id),
                     .time_out = Seconds(5)});
}

}
