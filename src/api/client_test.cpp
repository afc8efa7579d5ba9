#include "api/client.h"

#include <gmock/gmock.h>

#include "api/account.h"
#include "api/communities.h"
#include "api/device.h"
#include "api/fake/fake_http.h"
#include "api/games.h"
#include "api/messages.h"
#include "api/shop.h"
#include "core/core.h"
#include "shell/fake/fake_shell.h"

namespace pexlo {

namespace {

using testing::ElementsAre;

template <class T>
std::string text_of(const Result<T>& result)
{
    if (!result)
        return result.error().text();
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
    std::string long_message;
    for (int i = 0; i < 400; ++i)
        long_message += "é";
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

    FakeShell shell;
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    std::unique_ptr<Core> core = std::make_unique<Core>(shell, Platform(), clock, "1", Path());
    std::shared_ptr<FakeHttp> service = make_fake_api(*core);
    ApiClient& api = *core->api;
};

TEST_F(ApiTest, SignsOutOnceWhenTheServiceRefusesTheSession)
{
    std::atomic<int> signed_out = 0;
    core->signed_out.listen([&] { ++signed_out; });
    service->answer("GET /app/refused", "", 401);

    EXPECT_EQ(text_of(api.send({.unauthorized = Unauthorized::IsRejected, .path = "/app/refused"})),
              "rejected:403");
    EXPECT_EQ(text_of(api.send(
                  {.unauthorized = Unauthorized::SignsOut, .path = "/app/refused", .with_token = false})),
              "unpaired");
    // Somebody signs in again while the answer to the old session is on its way.
    service->answer("GET /app/late", [&](const HttpRequest&) {
        api.set_token(Secret::copy_of("new"));
        return HttpAnswer{.status = 401};
    });
    EXPECT_EQ(text_of(api.send({.unauthorized = Unauthorized::SignsOut, .path = "/app/late"})), "offline");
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
        answer("GET /app/account", each.answer);
        EXPECT_EQ(text_of(api_setup_get(api)), each.strict) << each.answer.body;
        EXPECT_EQ(text_of(api_account_request(api, "GET", "")), each.lenient) << each.answer.body;
    }
    answer("GET /profile", {.status = 200, .body = R"({"username":"ann"})"});
    EXPECT_EQ(text_of(api_profile_get(api)), "rejected:502");
}

TEST_F(ApiTest, SideRequestsThatAreRefusedKeepTheSession)
{
    for (auto request :
         {"GET /app/modules", "GET /app/modules/staff", "PUT /app/modules/a", "GET /app/games/a",
          "GET /app/setup", "GET /app/messages/inbox", "POST /app/calls/signal", "GET /app/community/files/a",
          "POST /app/community/voice/leave"})
        service->answer(request, "", 403);
    const std::string results[] = {
        text_of(api_modules(api)),
        text_of(api_modules_staff(api)),
        text_of(api_module_put(api, "a")),
        text_of(api_game_get(api, "a", Unauthorized::IsRejected)),
        text_of(api_setup_get(api)),
        text_of(api_messages_inbox(api, Unauthorized::IsRejected)),
        text_of(api_call_signal(api, "ann", "c1", "busy", std::nullopt, Unauthorized::IsRejected)),
        api_community_file_get(api, "a", std::nullopt, Unauthorized::IsRejected).error().text(),
        text_of(api_voice_leave(api))};
    EXPECT_THAT(results, testing::Each("rejected:403"));
    EXPECT_TRUE(api.has_token());
}

TEST_F(ApiTest, SendsOnlyWhatThereIsToSay)
{
    for (auto request :
         {"POST /presence", "POST /app/messages", "POST /app/calls/signal", "POST /app/community/files",
          "POST /app/messages/files", "GET /users/ann/activity", "GET /store/apps/a%2Fb/release"})
        service->answer(request, "{}");
    service->take_all();

    (void)api_presence_post(api, {.source = "STEAM"});
    (void)api_presence_post(api, {.source = "STEAM", .externalId = "7", .displayName = "Hollow \"K\""});
    (void)api_presence_post(api, {.source = "STEAM",
                                  .externalId = "7",
                                  .sdk = PresenceSdk{"app", "live", "In a cave", {{"depth", 3}}}});
    (void)api_message_send(api, {.to = "ann", .body = "Hi", .ref = "r1"});
    (void)api_message_send(api,
                           {.to = "ann", .body = "Hi", .ref = "r1", .replyTo = "m1", .files = {"f1", "f2"}});
    (void)api_call_signal(api, "ann", "c1", "ring", std::nullopt, Unauthorized::SignsOut);
    (void)api_message_file_upload(api, "bytes");
    (void)api_community_file_upload(api, "a b.png", std::nullopt, "bytes");
    (void)api_community_file_upload(api, "a.png", "c1", "bytes");
    (void)api_user_lists(api, "ann", "activity");
    (void)api_store_release(api, "a/b");
    EXPECT_THAT(
        sent(),
        ElementsAre(
            R"(POST /presence {"clear":true})",
            R"(POST /presence {"clear":false,"displayName":"Hollow \"K\"","externalId":"7","sdk":null,"source":"STEAM","startedAt":null})",
            R"(POST /presence {"clear":false,"displayName":null,"externalId":"7","sdk":{"app":"app","environment":"live","line":"In a cave","params":{"depth":3}},"source":"STEAM","startedAt":null})",
            R"(POST /app/messages {"body":"Hi","ref":"r1","to":"ann"})",
            R"(POST /app/messages {"body":"Hi","files":["f1","f2"],"ref":"r1","replyTo":"m1","to":"ann"})",
            R"(POST /app/calls/signal {"callId":"c1","kind":"ring","payload":null,"to":"ann"})",
            "POST /app/messages/files?name=sealed.bin&sealed=true bytes",
            "POST /app/community/files?name=a+b.png bytes",
            "POST /app/community/files?name=a.png&channel=c1 bytes", "GET /users/ann/activity?limit=8",
            "GET /store/apps/a%2Fb/release"));
}

TEST_F(ApiTest, StaysAtTheAddressThatWasMeant)
{
    EXPECT_EQ(text_of(api_module_put(api, "..")), "rejected:400");
    EXPECT_EQ(text_of(api_module_put(api, "../..")), "rejected:404");
    EXPECT_THAT(sent(), ElementsAre("PUT /app/modules/..%2F.."));
}

TEST_F(ApiTest, FollowsALinkWithoutTheSession)
{
    const std::string id = "123e4567-e89b-42d3-a456-426614174000";
    const auto secret = Secret::copy_of("s3cret");
    service->answer("GET /link/" + id, R"({"state":"JOINED"})");

    EXPECT_EQ(text_of(api_link_get(api, "123e4567_e89b-42d3-a456-426614174000", secret, Seconds(1), {})),
              "rejected:400");
    EXPECT_TRUE(api_link_get(api, id, secret, Seconds(60), "OPEN"));
    auto asked = service->take_all();
    ASSERT_EQ(asked.size(), 1);
    EXPECT_EQ(asked[0].query, "wait=15&seen=OPEN");
    EXPECT_EQ(asked[0].http.time_out, Seconds(30));
    EXPECT_THAT(asked[0].http.headers, ElementsAre(std::pair("X-Pexlo-Link", "s3cret")));
}

TEST_F(ApiTest, DownloadsPartsOfFiles)
{
    auto download = [&](HttpAnswer given) {
        answer("GET /app/community/files/f%2F1", std::move(given));
        auto file = api_community_file_get(api, "f/1", "bytes=0-3", Unauthorized::IsRejected);
        return file ? std::to_string(file->status) + " " + file->content_type + " " +
                          file->content_range.value_or("-") + " " + file->bytes
                    : file.error().text();
    };
    EXPECT_EQ(download({206, {{"content-type", "text/plain"}, {"content-range", "bytes 0-3/9"}}, "abcd"}),
              "206 text/plain bytes 0-3/9 abcd");
    EXPECT_EQ(download({200, {{"Content-Type", "text/\xe9"}}, "abcd"}), "200  - abcd");
    EXPECT_EQ(download({416, {{"Content-Range", "bytes */9"}}, "No."}), "416  bytes */9 ");
    EXPECT_EQ(download({200, {}, "ab", HttpAnswer::Body::Cut}), "offline");
    EXPECT_EQ(download({200, {}, "", HttpAnswer::Body::TooLong}), "rejected:413");
    EXPECT_EQ(download({404}), "rejected:404");
}

TEST_F(ApiTest, ExplainsRefusalsThatTheServiceLeavesUnexplained)
{
    service->answer("POST /app/community/files", "", 413);
    EXPECT_EQ(text_of(api_community_file_upload(api, "a", {}, "")),
              "said:Exceeded limit: files can be up to 100 MB.");
    service->answer("POST /app/community/files", message("Too big."), 413);
    EXPECT_EQ(text_of(api_community_file_upload(api, "a", {}, "")), "said:Too big.");
    service->answer("POST /app/messages/files", "", 413);
    EXPECT_EQ(text_of(api_message_file_upload(api, "")), "said:That file is larger than your plan allows.");

    auto staff = [&](bool needs_role, HttpAnswer given) {
        answer("GET /admin/users", std::move(given));
        auto reply = api_staff_request(
            api, {.method = "GET", .path = "/admin/users", .web = true, .needs_role = needs_role});
        if (!reply)
            return reply.error().text();
        return std::string(reply->staff_token ? reply->staff_token->reveal() : "-") + " " +
               (reply->body ? write_json(*reply->body) : "-");
    };
    EXPECT_EQ(staff(true, {403}), "said:Your role does not reach this.");
    EXPECT_EQ(staff(true, {.status = 401, .body = message("Ask Ann.")}), "said:Ask Ann.");
    EXPECT_EQ(staff(true, {200, {{"X-Pexlo-Staff", "pass"}}, ""}), "pass -");
    EXPECT_EQ(staff(true, {200, {}, "{\"a\":1}"}), R"(- {"a":1})");
    EXPECT_EQ(staff(true, {200, {}, "{", HttpAnswer::Body::Cut}), "offline");
    EXPECT_EQ(staff(false, {403}), "unpaired");
    EXPECT_EQ(api_staff_request(api, {.method = "GET /"}).error(), rejected(400).error());
}

}

}
