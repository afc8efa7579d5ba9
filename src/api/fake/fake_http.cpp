/*
 * Takes the place of the network: send notes each request under a name such as "GET /app/library",
 * then gives the answer laid down under that name. A held request waits on a bell until an answer
 * is laid down, its time runs out or it is stopped. Tests may lay down answers and collect
 * requests from another thread, so one mutex guards the answers, the noted requests and the
 * waiting bells.
 */
#include "api/fake/fake_http.h"

#include <algorithm>
#include <stdexcept>

#include "core/core.h"

namespace pexlo {

namespace {

constexpr std::string_view origin = "https://service.test";

// "GET /app/library" for either interface.
std::string name_of(const HttpRequest& request, std::string& query)
{
    std::string_view path = request.url;
    for (std::string_view start : {origin, std::string_view("/api/v1"), std::string_view("/desktop")})
        if (path.starts_with(start))
            path.remove_prefix(start.size());
    // Without a question mark both bounds fall on the end of the path, which leaves the query
    // empty.
    auto question = std::min(path.find('?'), path.size());
    query = path.substr(std::min(question + 1, path.size()));
    return request.method + " " + std::string(path.substr(0, question));
}

// A download meets its limit, and hears of its progress, as it would on a line.
std::optional<HttpAnswer> as_it_arrives(const HttpRequest& request, std::optional<HttpAnswer> answer)
{
    if (!answer || !request.on_body || answer->status / 100 != 2)
        return answer;
    // The body moves out of the answer, since on_body receives it instead. One over the limit is
    // not handed on at all.
    auto body = std::exchange(answer->body, {});
    if (body.size() > request.most_bytes)
        answer->came = HttpAnswer::Body::TooLong;
    else if (!request.on_body(body) ||
             (request.on_progress && !request.on_progress(body.size(), body.size())))
        return std::nullopt;
    return answer;
}

}

void FakeHttp::answer(std::string request, Answering answering)
{
    std::scoped_lock lock(mutex_);
    answers_.insert_or_assign(std::move(request), std::move(answering));
    // A sender takes its bell off this list under the same lock before it returns, so no pointer
    // here outlives its bell.
    for (auto* bell : waiting_)
        clock_->ring(*bell);
}

void FakeHttp::answer(std::string request, std::string body, int status)
{
    answer(std::move(request), [body = std::move(body), status](const HttpRequest&) {
        return HttpAnswer{.status = status, .headers = {{"Content-Type", "application/json"}}, .body = body};
    });
}

void FakeHttp::hold(std::string request)
{
    answer(std::move(request), Answering());
}

std::optional<HttpAnswer> FakeHttp::send(HttpRequest request)
{
    Asked asked;
    asked.request = name_of(request, asked.query);
    asked.http = request;
    auto name = asked.request;

    Bell bell;
    std::stop_callback on_stop(request.stop, [&] { clock_->ring(bell); });
    std::unique_lock lock(mutex_);
    // Noted before any waiting, so await can find a request that is still held.
    asked_.push_back(std::move(asked));
    changed_.notify_all();
    for (;;) {
        auto found = answers_.find(name);
        if (found == answers_.end())
            return HttpAnswer{.status = 404};
        // The function is copied and then called with the lock released, so it may itself use the
        // fake.
        if (auto answering = found->second) {
            lock.unlock();
            return as_it_arrives(request, answering(request));
        }
        waiting_.push_back(&bell);
        lock.unlock();
        auto woke = clock_->wait(request.time_out, bell);
        lock.lock();
        std::erase(waiting_, &bell);
        // Only a plain ring leads back to the lookup; a request that is still held then waits
        // again with its full time-out.
        if (woke != Clock::Woke::Bell || request.stop.stop_requested())
            return std::nullopt;
    }
}

FakeHttp::Asked FakeHttp::await(std::string_view request)
{
    std::unique_lock lock(mutex_);
    auto found = asked_.end();
    // Counts real time, not the clock's. The iterator stays valid because the lock is held from
    // the successful search to the erase.
    bool came = changed_.wait_for(lock, Seconds(10), [&] {
        found = std::ranges::find(asked_, request, &Asked::request);
        return found != asked_.end();
    });
    if (!came)
        throw std::runtime_error("nobody asked for " + std::string(request));
    auto asked = std::move(*found);
    asked_.erase(found);
    return asked;
}

std::vector<FakeHttp::Asked> FakeHttp::take_all()
{
    std::scoped_lock lock(mutex_);
    return std::exchange(asked_, {});
}

std::shared_ptr<FakeHttp> make_fake_api(Core& core)
{
    auto http = std::make_shared<FakeHttp>(core.clock);
    make_api(core, http, std::string(origin), "");
    core.api->set_token(Secret::copy_of("session"));
    return http;
}

}
