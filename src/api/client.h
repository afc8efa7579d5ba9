// The client of the Pexlo service. A request is a value; sending it gives a value or an error for the page:
//
//     auto facts = TRY(core.api->fetch<GameFacts>(
//         {.unauthorized = Unauthorized::SignsOut, .path = "/game", .query = {{"source", source}}}));
//
// offline()         no answer, or the service is busy or broken
// unpaired()        it no longer accepts this PC's session; the client has begun to sign out
// rejected(status)  it refused; 502 also when its answer does not read
// said(sentence)    it refused and explained why
//
// Nothing that changes something is sent twice: whoever wants another attempt asks again.
#pragma once

#include <atomic>
#include <functional>
#include <memory>
#include <span>
#include <string>

#include "api/http.h"
#include "base/guarded.h"
#include "base/record.h"
#include "base/result.h"
#include "base/secret.h"

namespace pexlo {

class Core;

class RequestBody {
public:
    RequestBody() = default;
    RequestBody(const json& value) : type("application/json"), content(write_json(value)) {}
    RequestBody(json::initializer_list_t members) : RequestBody(json::object(members)) {}
    template <Record T>
    RequestBody(const T& record) : type("application/json"), content(to_json(record))
    {}
    static RequestBody bytes(std::string content, std::string type = "application/octet-stream");

    std::string type, content;
};

// The statuses for which the service usually explains itself.
inline constexpr int refusals[] = {400, 404, 409, 413, 422, 429};

// What a 401 or 403 means. Whoever forgot to say so could lose an account's data, so there is no default.
enum class Unauthorized { SignsOut, IsRejected }; // the latter is rejected(403)

// A field that nobody may leave out.
template <class T>
struct Stated {
    Stated() = delete;
    constexpr Stated(T stated) : value(stated) {}
    constexpr operator T() const { return value; }
    T value;
};

struct Request {
    Stated<Unauthorized> unauthorized;
    std::string method = "GET";
    std::string path; // "/app/library"; what comes from outside goes through url_encode
    bool web = false; // the path belongs to the interface that the web site uses too: "/users/ann/profile"
    // In place of a path: a whole address, of the service or of another. It never gets the token, and no
    // answer from there signs anybody out. The service's certificates count for the service's host.
    std::string address;
    NamedTexts query;
    NamedTexts headers;
    RequestBody body;
    Milliseconds time_out = Seconds(20);
    std::size_t most_bytes = usual_most_bytes; // a longer answer is rejected(413)
    bool with_token = true;         // without a session nothing is sent then, and the result is unpaired()
    bool ends_session = false;      // its success may sign this PC out, also before the answer comes
    std::span<const int> explained; // statuses whose message becomes said(message)
    int also_accepted = 0;          // a status that is an answer here, not a refusal
    std::function<bool(std::size_t received, std::size_t announced)> on_progress;
    // These three as in HttpRequest; download.h is the way to use them.
    std::function<bool(std::string_view piece)> on_body;
    std::stop_token stop;
    Seconds longest_silence{0};
};

class ApiClient {
public:
    // `sign_out` is called once for each token that the service refuses; the token is forgotten by then.
    ApiClient(std::shared_ptr<Http> http, std::string origin, std::string trusted_certificates,
              std::function<void()> sign_out);

    const std::string& origin() const { return origin_; } // "https://pexlo.example"

    bool has_token() const;
    void set_token(Secret token); // empty: signed out

    // When the service last answered, in unix seconds by its own clock; 0 before it did.
    std::int64_t answered_at() const { return answered_at_; }

    // For the requests whose answer carries nothing.
    Result<> send(Request request);
    // The record that the answer holds. For explained requests no content reads as null.
    template <class T>
    Result<T> fetch(Request request);
    // The answer itself, its body whole.
    Result<HttpAnswer> ask(Request request);

    // For requests to others than the service.
    Http& http() const { return *http_; }

private:
    struct Session {
        Secret token;
        std::uint64_t changes = 0;

        // Whoever signed in or out since that count has nothing to do with the answer.
        Result<> unchanged_since(std::uint64_t count) const;
    };

    Result<HttpAnswer> exchange(Request request);
    std::unexpected<Error> refused(std::uint64_t session);

    const std::shared_ptr<Http> http_;
    const std::string origin_, trusted_certificates_;
    const std::function<void()> sign_out_;
    mutable Guarded<Session> session_;
    std::atomic<std::int64_t> answered_at_ = 0;
};

// The service that PEXLO_SERVICE names in the environment, else the one that it named to CMake.
std::string service_origin();

// Makes `core.api`: for the service that PEXLO_SERVICE names, trusting the certificates in PEXLO_SERVICE_CA.
void make_api(Core& core);
void make_api(Core& core, std::shared_ptr<Http> http, std::string origin, std::string trusted_certificates);

// What an answer's status means. For the `explained` ones the service's own message counts, where it has one.
Result<> classify(const HttpAnswer& answer, std::span<const int> explained = {});

// ---------------------------------------------------------------------------------------------------------------

// As explained requests read their answers: what is no text becomes U+FFFD, no content is null, and of a
// repeated key the last occurrence counts.
Result<json> read_leniently(std::string_view body);

template <class T>
Result<T> ApiClient::fetch(Request request)
{
    bool lenient = !request.explained.empty();
    auto answer = TRY(ask(std::move(request)));
    auto value = lenient ? from_json<T>(TRY(read_leniently(answer.body)))
                         : from_json<T>(std::string_view(answer.body));
    if (!value)
        return rejected(502);
    return *std::move(value);
}

}
