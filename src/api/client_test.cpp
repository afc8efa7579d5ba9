/*
 * Tests how the ApiClient reads answers and when it ends a session, against a fake HTTP that
 * replies with what each test sets up. classify() is tested alone with a table; the other tests
 * run whole requests through a Core. Results are compared as short texts from text_of(), such as
 * "rejected:404" or "said:No.", so that one table column can hold successes and failures alike.
 * Signing out happens in a job of the Core, so the test for it ends the Core before the final
 * count.
 */
#include "api/client.h"

#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "base/text.h"
#include "core/core.h"
#include "records/app.h"
#include "shell/fake/fake_shell.h"

namespace pexlo {

namespace {

using testing::ElementsAre;

template <class T>
std::string text_of(const Result<T>& result)
{
    if (!result)
        return result.error().text();
    // A Result<void> has no value to print, and the last branch would not compile for it.
    if constexpr (std::is_void_v<T>)
        return "done";
    else
        return to_json(*result);
}

std::string message(std::string_view text)
{
    return to_json(std::map<std::string, std::string>{{"message", std::string(text)}});
}

TEST(ApiClient, UnderstandsAnswers)
{
    // Each "é" is two bytes, so 400 make 800 bytes. The limit counts characters: 300 stay, which
    // are the 600 bytes expected below.
    std::string long_message;
    for (int i = 0; i < 400; ++i)
        long_message += "é";
    // `plain` is the outcome without explained statuses, `explained` the one with `refusals`. 401,
    // 403, 418 and 503 are not among those, so their messages are ignored.
    const struct {
        int status;
        std::string body, plain, explained;
    } cases[] = {
        {200, "", "done", "done"},
        {204, "", "done", "done"},
        {302, message("Go"), "rejected:302", "rejected:302"},
        {400, message("No."), "rejected:400", "said:No."},
        {401, message("No."), "unpaired", "unpaired"},
        {403, message("No."), "unpaired", "unpaired"},
        {404, R"({"message":5})", "rejected:404", "rejected:404"},
        {404, "<html>", "rejected:404", "rejected:404"},
        {418, message("No."), "rejected:418", "rejected:418"},
        {422, message(long_message), "rejected:422", "said:" + long_message.substr(0, 600)},
        {429, message("Slowly."), "offline", "said:Slowly."},
        {429, "", "offline", "offline"},
        {503, message("Later."), "offline", "offline"},
        {600, "", "rejected:600", "rejected:600"},
    };
    for (const auto& [status, body, plain, explained] : cases) {
        HttpAnswer answer{.status = status, .body = body};
        EXPECT_EQ(text_of(classify(answer)), plain) << status;
        EXPECT_EQ(text_of(classify(answer, refusals)), explained) << status;
    }
}

class ApiTest : public testing::Test {
protected:
    void answer(std::string request, HttpAnswer answer)
    {
        service->answer(std::move(request), [answer](const HttpRequest&) { return answer; });
    }
    // "GET /app/library?page=2 BODY"
    std::vector<std::string> sent()
    {
        std::vector<std::string> lines;
        for (const auto& asked : service->take_all())
            lines.push_back(asked.request + (asked.query.empty() ? "" : "?" + asked.query) +
                            (asked.http.body.empty() ? "" : " " + asked.http.body));
        return lines;
    }

    // Members are initialised from top to bottom, so the order counts: the Core needs shell and
    // clock, the fake service needs the Core, and `api` refers to the client that the Core holds.
    // After core.reset() `api` must not be used.
    FakeShell shell;
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    std::unique_ptr<Core> core = std::make_unique<Core>(shell, Platform(), clock, "1", Path());
    std::shared_ptr<FakeHttp> service = make_fake_api(*core);
    ApiClient& api = *core->api;
};

TEST_F(ApiTest, SignsOutOnceWhenTheServiceRefusesTheSession)
{
    // Atomic because signing out runs in a job on another thread.
    std::atomic<int> signed_out = 0;
    core->signed_out.listen([&] { ++signed_out; });
    // An HTML label alone does not excuse this 401: no WWW-Authenticate asks for a person's
    // sign-in, so it counts as refusing the session.
    answer("GET /app/refused",
           {.status = 401, .headers = {{"Content-Type", "text/html"}}, .body = "<h1>Sign in"});

    EXPECT_EQ(text_of(api.send({.unauthorized = Unauthorized::IsRejected, .path = "/app/refused"})),
              "rejected:403");
    EXPECT_EQ(text_of(api.send(
                  {.unauthorized = Unauthorized::SignsOut, .path = "/app/refused", .with_token = false})),
              "unpaired");
    // Somebody signs in again while the answer to the old session is on its way.
    service->answer("GET /app/late", [&](const HttpRequest&) {
        // Raises the count of changes in mid-request. The 401 then meets a newer session:
        // unchanged_since() gives offline() and the token "new" survives.
        api.set_token(Secret::copy_of("new"));
        return HttpAnswer{.status = 401};
    });
    EXPECT_EQ(text_of(api.send({.unauthorized = Unauthorized::SignsOut, .path = "/app/late"})), "offline");
    // Something between this PC and the service refuses, or asks for its own sign-in, with a page for people.
    const std::pair<std::string, std::string> page{"content-type", "text/HTML; charset=utf-8"};
    // They reach offline() in different ways: the first two in exchange(), as refusals that are
    // not the service's; the next two in send(), for their tags; the last two there as well, where
    // the label is enough because the body is not whole.
    const HttpAnswer pages[] = {
        {.status = 403, .headers = {page}},
        {.status = 401,
         .headers = {page, {"WWW-Authenticate", "Basic realm=\"Geb\xc3\xa4ude\""}},
         .body = "<h1>Who are you?"},
        {.status = 200, .headers = {page}, .body = "\xef\xbb\xbf\r\n<!doctype html>"},
        {.status = 200, .headers = {page}, .body = "Blocked [category 12]. <a href=/why>Why?</a>"},
        {.status = 200, .headers = {page}, .came = HttpAnswer::Body::TooLong},
        {.status = 200, .headers = {page}, .came = HttpAnswer::Body::Cut},
    };
    for (const auto& one : pages) {
        answer("GET /app/filtered", one);
        for (auto unauthorized : {Unauthorized::SignsOut, Unauthorized::IsRejected})
            EXPECT_EQ(text_of(api.send({.unauthorized = unauthorized, .path = "/app/filtered"})), "offline");
    }
    // Many frameworks label what the service itself answers in the same way.
    for (auto body : {"", "OK", "{\"text\":\"<3\"}"}) {
        // The third body holds a "<" too, but passes because it is valid JSON.
        answer("GET /app/done", {.status = 200, .headers = {page}, .body = body});
        EXPECT_TRUE(api.send({.unauthorized = Unauthorized::SignsOut, .path = "/app/done"})) << body;
    }
    EXPECT_TRUE(api.has_token());
    EXPECT_EQ(signed_out, 0);

    service->take_all();
    EXPECT_EQ(text_of(api.send({.unauthorized = Unauthorized::SignsOut, .path = "/app/refused"})),
              "unpaired");
    EXPECT_EQ(text_of(api.send({.unauthorized = Unauthorized::SignsOut, .path = "/app/refused"})),
              "unpaired");
    EXPECT_EQ(sent().size(), 1); // Without a session nothing is sent.
    core.reset();                // waits for its jobs
    EXPECT_EQ(signed_out, 1);
}

TEST_F(ApiTest, ReadsRecords)
{
    const struct {
        HttpAnswer answer;
        std::string strict, lenient;
    } cases[] = {
        {{.status = 200, .body = R"({"a":1})"}, R"({"a":1})", R"({"a":1})"},
        {{.status = 200, .body = " \r\n"}, "rejected:502", "null"},
        {{.status = 204}, "rejected:502", "null"},
        {{.status = 200, .body = "\"\xff\""}, "rejected:502", "\"�\""},
        {{.status = 200, .body = "<html>"}, "rejected:502", "rejected:502"},
        {{.status = 200, .body = "{}", .came = HttpAnswer::Body::Cut}, "rejected:502", "rejected:502"},
        {{.status = 200, .body = "{}", .came = HttpAnswer::Body::TooLong}, "rejected:413", "rejected:413"},
    };
    for (const auto& each : cases) {
        answer("GET /app/setup", each.answer);
        // fetch() takes it by value, so this one serves twice; setting `explained` is what turns
        // lenient reading on.
        Request request{.unauthorized = Unauthorized::SignsOut, .path = "/app/setup"};
        EXPECT_EQ(text_of(api.fetch<json>(request)), each.strict) << each.answer.body;
        request.explained = refusals;
        EXPECT_EQ(text_of(api.fetch<json>(request)), each.lenient) << each.answer.body;
    }
    // Valid JSON, but not a Profile that from_json accepts: fetch() gives the same 502 as for
    // unreadable text.
    answer("GET /profile", {.status = 200, .body = R"({"username":"ann"})"});
    EXPECT_EQ(text_of(api.fetch<Profile>({.unauthorized = Unauthorized::SignsOut, .path = "/profile"})),
              "rejected:502");
}

TEST_F(ApiTest, StaysAtTheAddressThatWasMeant)
{
    auto ask = [&](std::string_view id) {
        return text_of(
            api.send({.unauthorized = Unauthorized::SignsOut, .path = "/app/modules/" + url_encode(id)}));
    };
    // url_encode leaves ".." as it is, so leads_elsewhere() must stop it before sending. "../.."
    // becomes the single part "..%2F..", which goes out and gets the fake's 404.
    EXPECT_EQ(ask(".."), "rejected:400");
    EXPECT_EQ(ask("../.."), "rejected:404");
    EXPECT_THAT(sent(), ElementsAre("GET /app/modules/..%2F.."));
}

}

}
