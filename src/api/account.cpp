/*
 * Turns an account or staff command into a Request and hands it to the ApiClient, which sends it
 * and sorts the failures. Account requests come back as plain JSON, while staff ones go through
 * ask(), because a staff token may travel in a header beside the body. For staff, a refusal is
 * read by what it concerns: the session, or the person's role.
 */
#include "api/account.h"

namespace pexlo {

namespace {

constexpr auto staff_header = "X-Pexlo-Staff";

}

Result<json> api_account_request(ApiClient& api, std::string method, std::string_view suffix,
                                 RequestBody body)
{
    // Revoking a device or a session may hit this PC's own.
    bool may_end_session = method != "GET";
    return api.fetch<json>({.unauthorized = Unauthorized::SignsOut,
                            .method = std::move(method),
                            .path = "/app/account" + std::string(suffix),
                            .body = std::move(body),
                            .time_out = Seconds(30),
                            .ends_session = may_end_session,
                            .explained = refusals});
}

Result<StaffReply> api_staff_request(ApiClient& api, StaffRequest asked)
{
    static constexpr int explained[] = {400, 404, 409, 422, 429};
    // 401 and 403 are in here because classify() looks at explained statuses first: with a message
    // they become said(message) instead of unpaired().
    static constexpr int explained_with_role[] = {400, 401, 403, 404, 409, 422, 429};
    if (!is_http_token(asked.method))
        return rejected(400);
    Request request{.unauthorized = asked.needs_role ? Unauthorized::IsRejected : Unauthorized::SignsOut,
                    .method = std::move(asked.method),
                    .path = std::move(asked.path),
                    .web = asked.web,
                    .time_out = Seconds(30),
                    .explained = asked.needs_role ? std::span<const int>(explained_with_role) : explained};
    if (asked.body)
        request.body = *asked.body;
    if (asked.staff_token)
        request.headers.emplace_back(staff_header, asked.staff_token->reveal());

    auto answer = api.ask(std::move(request));
    if (!answer) {
        // Without a message, exchange() makes rejected(403) of a 401 as well as of a 403, so this
        // sentence covers both.
        if (asked.needs_role && answer.error() == rejected(403).error())
            return said("Your role does not reach this.");
        // A 502 status cannot be meant, since classify() turns that into offline().
        if (answer.error() == rejected(502).error()) // The answer broke off.
            return offline();
        return std::unexpected(answer.error());
    }
    StaffReply reply;
    if (auto token = answer->header(staff_header))
        reply.staff_token = Secret(*std::move(token));
    // No content leaves `body` unset, which differs from a JSON null.
    if (!answer->body.empty()) {
        reply.body = read_json(answer->body);
        if (reply.body->is_discarded())
            return rejected(502);
    }
    return reply;
}

}
