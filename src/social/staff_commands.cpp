// The staff's panel is an add-on. Its requests pass through here, where the pass is added.
#include <algorithm>

#include "api/client.h"
#include "api/interruption.h"
#include "base/json_members.h"
#include "modules/modules.h"
#include "social/commands.h"
#include "social/state.h"

namespace pexlo {

namespace {

constexpr auto staff_header = "X-Pexlo-Staff";

struct StaffRequest {
    std::string method;
    std::string path; // "/app/staff/…", or with `web` "/admin/…"
    bool web = false;
    std::optional<json> body;
    std::optional<Secret> staff_token;
    bool needs_role = false; // a refusal is about the person's role, not about the session
};

// The body is absent when the service answered with nothing, and the token when it sent no staff
// header.
struct StaffReply {
    std::optional<json> body;
    std::optional<Secret> staff_token;
};

// Makes one API request of a StaffRequest and turns the answer into a StaffReply. It neither reads
// nor changes the stored pass; that is left to ask and forward.
Result<StaffReply> send(ApiClient& api, StaffRequest asked)
{
    // With a role, 401 and 403 join the explained statuses, since there they speak about the role.
    static constexpr int explained[] = {400, 404, 409, 422, 429};
    static constexpr int explained_with_role[] = {400, 401, 403, 404, 409, 422, 429};
    Request request{.unauthorized = asked.needs_role ? Unauthorized::IsRejected : Unauthorized::SignsOut,
                    .method = std::move(asked.method),
                    .path = std::move(asked.path),
                    .web = asked.web,
                    .time_out = Seconds(30),
                    .explained = asked.needs_role ? std::span<const int>(explained_with_role) : explained};
    if (asked.body)
        request.body = *asked.body;
    // The state and unlock requests carry no token and so go without this header.
    if (asked.staff_token)
        request.headers.emplace_back(staff_header, asked.staff_token->reveal());

    auto answer = api.ask(std::move(request));
    if (!answer) {
        // A bare 403 gets a sentence the person can understand. Errors that count as an
        // interruption become offline, and others pass through unchanged.
        if (asked.needs_role && answer.error() == rejected(403).error())
            return said("Your role does not reach this.");
        return is_interruption(answer.error()) ? offline() : std::unexpected(answer.error());
    }
    StaffReply reply;
    if (auto token = answer->header(staff_header))
        reply.staff_token = Secret(*std::move(token));
    // An empty body is a valid reply, but text that does not parse as JSON is answered with 502.
    if (!answer->body.empty()) {
        reply.body = read_json(answer->body);
        if (reply.body->is_discarded())
            return rejected(502);
    }
    return reply;
}

// Any module marked as staff will do, whatever its id.
Result<> require_staff_module(Core& core)
{
    if (std::ranges::none_of(core.modules->snapshot(),
                             [](const auto& module) { return module.second.staff; }))
        return rejected(400);
    return {};
}

// As a header and a path need it.
bool is_visible_ascii(std::string_view text)
{
    // Spaces, line breaks and other control characters fail, and so does an empty text. Bytes
    // above 127 fail whether char is signed or not: they are either negative or greater than '~'.
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c > ' ' && c <= '~'; });
}

// Read before a request and compared after it, this number tells whether the pass was changed
// meanwhile. The lock is released on return and is not held while the service is asked.
std::uint64_t changes_so_far(Core& core)
{
    return core.social->staff_pass.lock()->changes;
}

// The service may say that the pass is no longer good, which is about the one that was sent.
Result<StaffReply> ask(Core& core, StaffRequest request, std::uint64_t changes)
{
    auto reply = send(*core.api, std::move(request));
    // The service's words are compared exactly, so the second text has to stay without a full
    // stop. Success and other failures go back untouched.
    if (reply || (reply.error() != said("Unlock with your admin PIN.").error() &&
                  reply.error() != said("Unlock the admin panel first").error()))
        return reply;
    // A refusal concerns the pass that was sent. If the request left at change 4 and the count is
    // 5 by now, a newer pass may be stored, and it must stay.
    if (auto pass = core.social->staff_pass.lock(); pass->changes == changes)
        pass->change_to({});
    return said("locked");
}

Result<json> staff_state(Core& core)
{
    TRY(require_staff_module(core));
    auto state = TRY(ask(core, {.method = "GET", .path = "/app/staff/state"}, changes_so_far(core)))
                     .body.value_or(nullptr);
    // Null may pass because setting a member turns it into an object; a list or a number could not
    // take the "unlocked" member below.
    if (!state.is_null() && !state.is_object())
        return rejected(502);
    state["unlocked"] = !core.social->staff_pass.lock()->text.empty();
    return state;
}

Result<json> staff_unlock(Core& core, Secret pin)
{
    TRY(require_staff_module(core));
    // "123" and "12a4" are refused here and never sent.
    if (pin.size() < 4 || pin.size() > 10 ||
        pin.reveal().find_first_not_of("0123456789") != std::string::npos)
        return said("The admin PIN is 4 to 10 digits.");
    // Taken before the request, so that locking or signing out during the wait can be noticed when
    // the answer is in.
    auto changes = changes_so_far(core);
    StaffRequest request{.method = "POST", .path = "/app/staff/unlock", .body = json{{"pin", pin.reveal()}}};
    auto answer = TRY(ask(core, std::move(request), changes)).body.value_or(nullptr);
    Secret text(text_member(answer, "pass").value_or(""));
    // A missing pass becomes an empty text, which fails this check as well. An empty stored pass
    // means locked, so it must not be taken for a success.
    if (!is_visible_ascii(text.reveal()))
        return said("Pexlo did not unlock it.");
    auto pass = core.social->staff_pass.lock();
    // The comparison and the change happen under one lock, so nothing can slip in between. If the
    // count has moved on, the new pass is thrown away.
    if (pass->changes != changes)
        return said("locked");
    pass->change_to(std::move(text));
    // The page learns until when the pass is good, but not the pass itself.
    return json{{"until", member(answer, "until")}};
}

// Works on this PC alone and sends nothing to the service.
void staff_lock(Core& core)
{
    core.social->staff_pass.lock()->change_to({});
}

// Without a question mark, find returns npos and substr gives back the whole path.
std::string_view without_query(std::string_view path)
{
    return path.substr(0, path.find('?'));
}

// The root means something only if the rest cannot climb out of it, hence no "..", "//", backslash
// or escape in the path. After the question mark a percent sign is allowed: "/admin/users?q=a%20b"
// stays below "/admin/", "/admin/%2e%2e/x" does not.
bool stays_below(std::string_view path, std::string_view root)
{
    return path.starts_with(root) && path.size() <= 400 && is_visible_ascii(path) && !path.contains("..") &&
           !path.contains("//") && path.find_first_of("#\\") == path.npos &&
           !without_query(path).contains('%');
}

Result<json> forward(Core& core, StaffRequest request)
{
    // A page may pass null for no body, and then none is sent.
    if (request.body && request.body->is_null())
        request.body.reset();
    // Measured on the written JSON: 65536 bytes pass, one more is refused.
    if (request.body && write_json(*request.body).size() > 65536)
        return rejected(400);
    // The pass and the count are taken under one lock, so the count surely belongs to the pass
    // that is sent.
    auto changes = core.social->staff_pass.with([&](const StaffPass& pass) {
        request.staff_token = pass.text.copy();
        return pass.changes;
    });
    if (request.staff_token->empty())
        return said("locked");
    auto reply = TRY(ask(core, std::move(request), changes));
    // An answer may bring a renewed pass. It is stored only if the count is unchanged, so it
    // cannot undo a lock made meanwhile. The text is set directly and the count left alone, so
    // other requests under way still match.
    if (reply.staff_token && is_visible_ascii(reply.staff_token->reveal()))
        if (auto pass = core.social->staff_pass.lock(); pass->changes == changes)
            pass->text = *std::move(reply.staff_token);
    return reply.body.value_or(nullptr);
}

// Stricter than stays_below, as a percent sign is refused even in the query. The unlock path is
// compared without its query, so "/app/staff/unlock?x=1" is refused too.
Result<json> staff_api(Core& core, std::string method, std::string path, std::optional<json> body)
{
    TRY(require_staff_module(core));
    // The answer to unlocking holds the pass.
    if ((method != "GET" && method != "POST") || !stays_below(path, "/app/staff/") || path.contains('%') ||
        without_query(path) == "/app/staff/unlock")
        return rejected(400);
    return forward(core, {.method = method, .path = path, .body = std::move(body)});
}

// Reaches the web's "/admin/" paths and also allows PUT and DELETE. With needs_role, being
// unauthorized does not end the session.
Result<json> staff_admin(Core& core, std::string method, std::string path, std::optional<json> body)
{
    TRY(require_staff_module(core));
    if ((method != "GET" && method != "POST" && method != "PUT" && method != "DELETE") ||
        !stays_below(path, "/admin/"))
        return rejected(400);
    return forward(
        core, {.method = method, .path = path, .web = true, .body = std::move(body), .needs_role = true});
}

}

void add_staff_commands(Commands& commands)
{
    commands.add("staff_state", staff_state);
    commands.add("staff_unlock", staff_unlock);
    commands.add("staff_lock", staff_lock);
    commands.add("staff_api", staff_api);
    commands.add("staff_admin", staff_admin);
}

}
