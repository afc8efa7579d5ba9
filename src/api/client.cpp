/*
 * Sends requests to the service and boils each outcome down to a value or an error that a page can
 * show. send, ask and fetch all go through exchange(), which builds the HTTP request, adds the
 * token and judges the answer with classify(). The session is a token with a count of its changes,
 * both behind one lock; the count that a request started with tells whether its answer still
 * concerns the present session. When the service refuses the token, refused() forgets it and
 * starts the sign-out, which make_api() ties to the Core.
 */
#include "api/client.h"

#include <algorithm>
#include <cstdlib>

#include "base/text.h"
#include "core/core.h"

namespace pexlo {

namespace {

constexpr std::size_t longest_message = 300; // characters

std::string setting(const char* name, std::string otherwise)
{
    const char* value = std::getenv(name);
    return value && *value ? value : otherwise;
}

// "." and ".." pass url_encode, and would turn the request to another address.
bool leads_elsewhere(std::string_view path)
{
    // The query is cut off first, as dots do not steer the path there. "/app/modules/.." is
    // caught, "/app/modules/..%2F.." is not, its end being a single part.
    return std::ranges::any_of(split(path.substr(0, path.find('?')), '/'),
                               [](auto part) { return part == "." || part == ".."; });
}

// Of "https://Host:8443/path", "host". None for an address that is not plainly of that form.
std::optional<std::string> host_of(std::string_view address)
{
    constexpr std::string_view scheme = "https://";
    if (!address.starts_with(scheme))
        return std::nullopt;
    address.remove_prefix(scheme.size());
    address = address.substr(0, address.find_first_of("/?#"));
    // Before an "@" stands a user name, not the host, and some parsers take a backslash for a
    // slash, so the real host could be another than the one cut out here.
    if (address.empty() || address.find_first_of("@\\") != address.npos)
        return std::nullopt;
    return ascii_lower(address.substr(0, address.starts_with('[') ? address.find(']') : address.find(':')));
}

// A page for people comes from a firewall or a web front on the way, whatever its status: the service knows
// of nothing.
bool is_for_people(const HttpAnswer& answer)
{
    return ascii_lower(answer.header("Content-Type").value_or("")).starts_with("text/html");
}

// The service's own success may be labelled so, too: many frameworks do that with an "OK", with JSON or with
// nothing. Of a page that is too long or broke off, nothing may be here.
bool is_page(const HttpAnswer& answer)
{
    auto has_tags = [&] { return answer.body.contains('<') && !json::accept(answer.body); };
    return is_for_people(answer) && (answer.came != HttpAnswer::Body::Whole || has_tags());
}

// Its framework may say so with a page. A company's filter asks for a name and password.
bool refuses_session(const HttpAnswer& answer)
{
    constexpr std::string_view for_people[] = {"basic", "digest", "negotiate", "ntlm"};
    auto asks_people = [&](const auto& header) {
        return equal_ignoring_ascii_case(header.first, "WWW-Authenticate") &&
               std::ranges::any_of(for_people,
                                   [&](auto way) { return ascii_lower(header.second).starts_with(way); });
    };
    return answer.status == 401 && std::ranges::none_of(answer.headers, asks_people);
}

std::optional<std::string> message_in(std::string_view body)
{
    auto value = read_json(body);
    if (!value.is_object())
        return std::nullopt;
    auto message = value.find("message");
    if (message == value.end() || !message->is_string())
        return std::nullopt;
    return std::string(first_chars(message->get_ref<const std::string&>(), longest_message));
}

}

RequestBody RequestBody::bytes(std::string content, std::string type)
{
    RequestBody body;
    body.type = std::move(type);
    body.content = std::move(content);
    return body;
}

ApiClient::ApiClient(std::shared_ptr<Http> http, std::string origin, std::string trusted_certificates,
                     std::function<void()> sign_out)
    : http_(std::move(http))
    , origin_(std::move(origin))
    , trusted_certificates_(std::move(trusted_certificates))
    , sign_out_(std::move(sign_out))
{}

bool ApiClient::has_token() const
{
    return !session_.lock()->token.empty();
}

void ApiClient::set_token(Secret token)
{
    auto session = session_.lock();
    session->token = std::move(token);
    // Counts even when the same token is set again: requests already on their way then belong to
    // an earlier session.
    ++session->changes;
}

// A body that came cut or too long is no failure here, since nobody reads it, unless its label
// makes it a page.
Result<> ApiClient::send(Request request)
{
    return is_page(TRY(exchange(std::move(request)))) ? offline() : Result<>();
}

Result<HttpAnswer> ApiClient::ask(Request request)
{
    auto answer = TRY(exchange(std::move(request)));
    switch (answer.came) {
    case HttpAnswer::Body::Whole:
        return answer;
    case HttpAnswer::Body::Cut:
        return rejected(502);
    case HttpAnswer::Body::TooLong:
        break;
    }
    return rejected(413);
}

Result<HttpAnswer> ApiClient::exchange(Request request)
{
    if (leads_elsewhere(request.path))
        return rejected(400);
    HttpRequest sent{.method = std::move(request.method),
                     .url = origin_ + "/api/v1" + (request.web ? "" : "/desktop") + request.path,
                     .headers = std::move(request.headers),
                     .body = std::move(request.body.content),
                     .time_out = request.time_out,
                     .most_bytes = request.most_bytes,
                     .on_progress = std::move(request.on_progress),
                     .on_body = std::move(request.on_body),
                     .stop = std::move(request.stop),
                     .longest_silence = request.longest_silence,
                     .trusted_certificates = trusted_certificates_};
    // A whole address counts as foreign even when it names the service's own host; that host only
    // keeps the certificates.
    bool to_service = request.address.empty();
    if (!to_service) {
        auto host = host_of(request.address);
        if (!host)
            return rejected(400);
        if (host != host_of(origin_))
            sent.trusted_certificates.clear();
        sent.url = std::move(request.address);
        request.with_token = false;
        request.unauthorized = Unauthorized::IsRejected;
    }
    if (!request.query.empty())
        sent.url += "?" + form_encode(request.query);
    if (!request.body.type.empty())
        sent.headers.emplace_back("Content-Type", std::move(request.body.type));

    std::uint64_t session = 0;
    if (request.with_token) {
        // Token and count are read under one lock, so they belong together. It is released before
        // the request goes out, which can take long.
        auto current = session_.lock();
        if (current->token.empty())
            return unpaired();
        session = current->changes;
        sent.headers.emplace_back("Authorization", "Bearer ").second += current->token.reveal();
    }

    auto answer = http_->send(std::move(sent));
    if (auto given_at = answer && to_service ? answer->given_at() : 0)
        answered_at_ = given_at;
    // Signing out may overtake the answer to the request that caused it. A 2xx with the token gone
    // is then taken as that success, where the check below would give unpaired().
    bool ended_session = request.ends_session && answer && classify(*answer) && !has_token();
    if (request.with_token && !ended_session)
        TRY(session_.lock()->unchanged_since(session));
    if (!answer)
        return offline();
    auto verdict = classify(*answer, request.explained);
    if (verdict || answer->status == request.also_accepted)
        return *std::move(answer);
    if (verdict.error().kind() != Error::Kind::Unpaired)
        return std::unexpected(verdict.error());
    // A 403 page, or a 401 page that asks for Basic sign-in, comes from something on the way and
    // must not cost the session. A 401 page without such a demand counts as the service's own.
    if (to_service && is_for_people(*answer) && !refuses_session(*answer))
        return offline();
    if (request.unauthorized == Unauthorized::IsRejected)
        return rejected(403);
    return request.with_token ? refused(session) : unpaired();
}

// With the count changed, an empty token means signed out, hence unpaired(). A token that is there
// belongs to a newer session, so asking again can work, hence offline().
Result<> ApiClient::Session::unchanged_since(std::uint64_t count) const
{
    if (changes == count)
        return {};
    return token.empty() ? unpaired() : offline();
}

// The service refused the token that was sent when `session` was the count of changes.
std::unexpected<Error> ApiClient::refused(std::uint64_t session)
{
    {
        // Checked again, as the lock was free since exchange() looked. Of two requests refused at
        // count 4, the first empties the token and makes it 5; the second finds 5, returns
        // unpaired() and does not sign out again.
        auto current = session_.lock();
        TRY(current->unchanged_since(session));
        current->token = {};
        ++current->changes;
    }
    // After the block, so that the lock is free: the callback may call has_token(), which takes it
    // too.
    sign_out_();
    return unpaired();
}

std::string service_origin()
{
    auto origin = setting("PEXLO_SERVICE", PEXLO_DEFAULT_SERVICE);
    while (origin.ends_with('/'))
        origin.pop_back();
    return origin;
}

void make_api(Core& core)
{
    make_api(core, make_http(core.clock, "PexloForWindows/" + core.version), service_origin(),
             setting("PEXLO_SERVICE_CA", ""));
}

void make_api(Core& core, std::shared_ptr<Http> http, std::string origin, std::string trusted_certificates)
{
    auto sign_out = [&core] {
        // On a thread of its own: the caller may hold what signing out needs.
        core.run([&core] {
            // Somebody may have signed in again before this job runs; that new session must stay.
            if (!core.api->has_token())
                core.sign_out(SignOut::ByService);
        });
    };
    core.api = std::make_shared<ApiClient>(std::move(http), std::move(origin),
                                           std::move(trusted_certificates), std::move(sign_out));
    core.signed_out.listen([&core] { core.api->set_token({}); });
}

Result<> classify(const HttpAnswer& answer, std::span<const int> explained)
{
    int status = answer.status;
    if (status >= 200 && status < 300)
        return {};
    // Comes before the general meanings: a 429 with "Slowly." gives said("Slowly."), one without a
    // message offline(). A cut body is not searched.
    if (std::ranges::find(explained, status) != explained.end() && answer.came == HttpAnswer::Body::Whole)
        if (auto message = message_in(answer.body))
            return said(*message);
    if (status == 401 || status == 403)
        return unpaired();
    if (status == 429 || (status >= 500 && status < 600))
        return offline();
    return rejected(status);
}

Result<json> read_leniently(std::string_view body)
{
    // Must precede the parsing, which rejects text that is not valid UTF-8.
    auto text = utf8_lossy(body);
    if (trim(text).empty())
        return json();
    auto value = read_json(text);
    if (value.is_discarded())
        return rejected(502);
    return value;
}

}
