// The pages for the account and for the service's staff: requests that their commands put together.
#pragma once

#include "api/client.h"

namespace pexlo {

// `suffix` follows "/app/account": empty, "/devices", "/sessions/…". No content is null.
Result<json> api_account_request(ApiClient& api, std::string method, std::string_view suffix,
                                 RequestBody body = {});

struct StaffRequest {
    std::string method;
    std::string path; // "/app/staff/…", or with `web` "/admin/…"
    bool web = false;
    std::optional<json> body;
    std::optional<Secret> staff_token;
    bool needs_role = false; // a refusal is about the person's role, not about the session
};

struct StaffReply {
    std::optional<json> body;
    std::optional<Secret> staff_token;
};

Result<StaffReply> api_staff_request(ApiClient& api, StaffRequest request);

}
