// A service without a network, for tests of features: it answers what was laid down and notes what was asked.
#pragma once

#include <condition_variable>
#include <map>
#include <mutex>

#include "api/client.h"

namespace pexlo {

class FakeHttp final : public Http {
public:
    explicit FakeHttp(std::shared_ptr<Clock> clock) : clock_(std::move(clock)) {}

    using Answering = std::function<std::optional<HttpAnswer>(const HttpRequest&)>;

    // For a request such as "GET /app/library", its query left off. Holds until another answer is laid down;
    // a request without one is 404.
    void answer(std::string request, Answering answering);
    void answer(std::string request, std::string body, int status = 200);
    // Without an answer until the test lays one down (or the program stops): a long-poll, a slow service.
    void hold(std::string request);

    struct Asked {
        std::string request, query; // "POST /presence", "wait=15&seen=3"
        HttpRequest http;
        json body() const { return read_json(http.body); }
    };
    // The oldest of these requests that was not taken yet; waits for it. Fails the test after ten seconds.
    Asked await(std::string_view request);
    // Everything that was not taken yet.
    std::vector<Asked> take_all();

    std::optional<HttpAnswer> send(HttpRequest request) override;

private:
    const std::shared_ptr<Clock> clock_;
    std::mutex mutex_;
    std::condition_variable changed_;
    std::map<std::string, Answering, std::less<>> answers_; // an empty function: held
    std::vector<Asked> asked_;
    std::vector<Bell*> waiting_;
};

// Gives `core` a client with a session, whose requests go to the fake.
std::shared_ptr<FakeHttp> make_fake_api(Core& core);

}
