// One HTTPS request and its answer: to the service (client.h) or to whoever else a feature has to ask.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/clock.h"

namespace pexlo {

using NamedTexts = std::vector<std::pair<std::string, std::string>>;

constexpr std::size_t usual_most_bytes = 64 * 1024 * 1024; // of an answer that is kept in memory

struct HttpRequest {
    std::string method = "GET";
    std::string url; // https, or it is not sent
    NamedTexts headers;
    std::string body;
    Milliseconds connect_time_out = Seconds(10);
    Milliseconds time_out = Seconds(20);       // until the whole answer is there
    std::size_t most_bytes = usual_most_bytes; // a longer answer is not read on
    // Called on the asking thread while the answer arrives, with the bytes that came and those announced (0
    // when unknown). False ends the request.
    std::function<bool(std::size_t received, std::size_t announced)> on_progress;
    // Takes the body of a successful answer, piece by piece and on the asking thread; the answer's own stays
    // empty. False ends the request.
    std::function<bool(std::string_view piece)> on_body;
    std::stop_token stop;             // ends the request at once
    Seconds longest_silence{0};       // after which it counts as cut; 0: only the time-out counts
    std::string trusted_certificates; // a file; empty: the system's
};

struct HttpAnswer {
    enum class Body { Whole, Cut, TooLong };

    int status = 0;
    NamedTexts headers;
    std::string body;
    Body came = Body::Whole;

    // None when it is missing or holds anything but visible ASCII, spaces and tabs.
    std::optional<std::string> header(std::string_view name) const;
    // When it was given, in unix seconds by the other side's clock; 0 when it does not say.
    std::int64_t given_at() const;

    bool operator==(const HttpAnswer&) const = default;
};

class Http {
public:
    virtual ~Http() = default;
    // Waits for the answer, whatever its status; redirects are answers too. None when no answer came: no
    // connection, a wrong certificate, the time was up, it was stopped, the program is stopping.
    virtual std::optional<HttpAnswer> send(HttpRequest request) = 0;
};

// Keeps connections open for the next request. Requests end when the clock stops.
std::shared_ptr<Http> make_http(std::shared_ptr<Clock> clock, std::string user_agent);

// "a=1&b=x+y"
std::string form_encode(const NamedTexts& pairs);

}
