/*
 * Puts call signals and finished calls into JSON bodies and posts them to the service through the
 * ApiClient. The caller chooses with the Unauthorized value how a refused sign-in is dealt with.
 */
#include "calls/requests.h"

namespace pexlo {

Result<> send_call_signal(ApiClient& api, const std::string& to, const std::string& call_id,
                          const std::string& kind, const std::optional<std::string>& payload,
                          Unauthorized unauthorized)
{
    // The payload key is there even when there is no payload, and is then null, which differs from
    // an empty string.
    json body = {{"callId", call_id}, {"kind", kind}, {"payload", nullptr}, {"to", to}};
    if (payload)
        body["payload"] = *payload;
    return api.send(
        {.unauthorized = unauthorized, .method = "POST", .path = "/app/calls/signal", .body = body});
}

Result<ChatMessage> record_call(ApiClient& api, const std::string& to, const std::string& outcome,
                                std::int64_t seconds, const std::string& ref, Unauthorized unauthorized)
{
    return api.fetch<ChatMessage>(
        {.unauthorized = unauthorized,
         .method = "POST",
         .path = "/app/calls/record",
         .body = {{"outcome", outcome}, {"ref", ref}, {"seconds", seconds}, {"to", to}}});
}

}
