/*
 * Turns what the shop wants to know or do into single HTTP calls under /store, and returns the
 * decoded records or the error. Nothing is kept between calls: ApiClient::fetch does the sending,
 * and an unauthorized answer to one of these signs the user out. Requests for a release, a key or
 * piece addresses carry the caller's stop token.
 */
#include "shop/requests.h"

#include "base/text.h"

namespace pexlo {

namespace {

// The id passes through url_encode because it becomes one segment of the path; `what` goes in as
// it is. `fern` and `claim` give /store/apps/fern/claim.
std::string app_path(std::string_view app, const char* what)
{
    return "/store/apps/" + url_encode(app) + "/" + what;
}

}

Result<std::vector<Offer>> fetch_offers(ApiClient& api, std::stop_token stop)
{
    return api.fetch<std::vector<Offer>>({.unauthorized = Unauthorized::SignsOut,
                                          .path = "/store/games",
                                          .explained = refusals,
                                          .stop = stop});
}

Result<Offer> claim_game(ApiClient& api, std::string_view app)
{
    // A claim takes no stop token, so its callers cannot call it off midway.
    return api.fetch<Offer>({.unauthorized = Unauthorized::SignsOut,
                             .method = "POST",
                             .path = app_path(app, "claim"),
                             .explained = refusals});
}

Result<SignedRelease> fetch_release(ApiClient& api, std::string_view app, std::stop_token stop)
{
    return api.fetch<SignedRelease>({.unauthorized = Unauthorized::SignsOut,
                                     .path = app_path(app, "release"),
                                     .explained = refusals,
                                     .stop = stop});
}

Result<PieceKey> fetch_piece_key(ApiClient& api, std::string_view app, std::stop_token stop)
{
    return api.fetch<PieceKey>({.unauthorized = Unauthorized::SignsOut,
                                .path = app_path(app, "key"),
                                .explained = refusals,
                                .stop = stop});
}

Result<std::map<std::string, std::string>> fetch_piece_addresses(ApiClient& api, std::string_view app,
                                                                 const std::vector<std::string>& ids,
                                                                 std::stop_token stop)
{
    // Of a busy service's 429 the sentence does not count: the download waits and asks again.
    static constexpr int lasting_refusals[] = {400, 404, 409, 413, 422};
    // An id without an address is no error here; Staging::addresses_of checks that each one got
    // its own.
    return api.fetch<std::map<std::string, std::string>>({.unauthorized = Unauthorized::SignsOut,
                                                          .method = "POST",
                                                          .path = app_path(app, "pieces"),
                                                          .body = {{"pieces", ids}},
                                                          .explained = lasting_refusals,
                                                          .stop = stop});
}

}
