/*
 * Drives the social commands through the fixture's call, as JSON in and text out, against a fake
 * service that records each request. Most tests first set the service's answers, then call a
 * command, then compare the result, the recorded requests or the emitted events. Taking the record
 * with asked also empties it, so each check sees only what came since the last one. Where timing
 * matters, an answer is held back while the test signs out or in on its own thread.
 */
#include "social/social.h"

#include <future>

#include "social/social_fixture.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// Upper and lower case are mixed on purpose of the check: both have to pass as a uuid and reach
// the path unchanged.
constexpr auto id = "0A9F3C52-7d1e-4b6a-9c0d-5E8F7A6B4C3D";

}

TEST_F(SocialTest, EachCommandAsksTheServiceForOneThing)
{
    // A std::string, because a literal and a character pointer cannot be joined with +.
    const std::string uuid = id;
    const struct {
        std::string command;
        json arguments;
        std::string request;
    } cases[] = {
        {"activity_feed", {{"scope", "friends"}, {"page", 2}}, "GET /app/activity?scope=friends&page=2"},
        {"notifications_list", {{"page", 50}}, "GET /app/notifications?page=50&size=20"},
        {"notifications_unread", {}, "GET /app/notifications/unread-count"},
        {"notification_read", {{"id", id}}, "PATCH /app/notifications/" + uuid + "/read"},
        {"notifications_read_all", {}, "POST /app/notifications/read-all"},
        {"person_dna_match", {{"username", "kora"}}, "GET /users/kora/dna/match?lang=en"},
        {"person_follow", {{"username", "kora"}, {"on", true}}, "PUT /users/kora/follow"},
        {"person_follow", {{"username", "kora"}, {"on", false}}, "DELETE /users/kora/follow"},
        {"account_read", {}, "GET /app/account"},
        {"account_about",
         {{"bio", ""}, {"pronouns", "they"}},
         R"(PATCH /app/account/about {"bio":"","location":null,"pronouns":"they"})"},
        {"account_password",
         {{"current", "old"}, {"new", "new \"one\""}},
         R"(POST /app/account/password {"currentPassword":"old","newPassword":"new \"one\""})"},
        {"account_email_request",
         {{"newEmail", "a@b.test"}, {"password", "old"}},
         R"(POST /app/account/email-change {"newEmail":"a@b.test","currentPassword":"old"})"},
        {"account_email_confirm",
         {{"code", "12"}},
         R"(POST /app/account/email-change/confirm {"code":"12"})"},
        {"account_devices", {}, "GET /app/account/devices"},
        {"account_device_revoke", {{"id", id}}, "DELETE /app/account/devices/" + uuid},
        {"account_sessions", {}, "GET /app/account/sessions"},
        {"account_session_revoke", {{"id", id}}, "DELETE /app/account/sessions/" + uuid},
        {"account_sessions_revoke_all", {}, "POST /app/account/sessions/revoke-all"},
        {"account_libraries", {}, "GET /app/accounts"},
        {"premium_overview", {}, "GET /app/premium"},
    };
    for (const auto& [command, arguments, request] : cases) {
        // No answer was prepared, so each call ends in a 404; that error also shows that the
        // command got past its own checks. Cases written with {} hold JSON null, which is replaced
        // by an empty object here.
        EXPECT_EQ(call(command, arguments.is_null() ? json::object() : arguments), "rejected:404") << command;
        // ElementsAre with one element also fails if a command sends a second request.
        EXPECT_THAT(asked(), ElementsAre(request));
    }
}

// The service ends the session first and answers then: another request may hear of it sooner.
TEST_F(SocialTest, UnlinkingThisPcIsNoFailure)
{
    const struct {
        std::string command, request;
        json arguments = json::object();
    } cases[] = {{"unpair", "POST /unpair"},
                 {"account_device_revoke", "DELETE /app/account/devices/" + std::string(id), {{"id", id}}}};
    // The window is opened up front so that call, which runs on another thread below, finds it and
    // does not open one there.
    ASSERT_TRUE(shell.open({.label = "main"}));
    for (const auto& [command, request, arguments] : cases) {
        // The previous round signed out, so each one needs a token again.
        core->api->set_token(Secret::copy_of("token"));
        // The order makes the race certain: the request arrives, this PC is signed out, and only
        // then does the service answer 204. The command still has to report success, which reads
        // as "null".
        service->hold(request);
        auto answer = std::async([&] { return call(command, arguments); });
        service->await(request);
        core->sign_out(SignOut::ByPerson);
        service->answer(request, "", 204);
        EXPECT_EQ(answer.get(), "null") << command;
    }

    // Whoever signed in before the answer came stays signed in.
    core->api->set_token(Secret::copy_of("token"));
    service->hold("POST /unpair");
    auto answer = std::async([&] { return call("unpair"); });
    service->await("POST /unpair");
    core->sign_out(SignOut::ByPerson);
    // The new token is set while the old request is still waiting. That request now ends as
    // "offline", and its late answer must not take the new token away.
    core->api->set_token(Secret::copy_of("next"));
    service->answer("POST /unpair", "", 204);
    EXPECT_EQ(answer.get(), "offline");
    EXPECT_TRUE(core->api->has_token());
}

TEST_F(SocialTest, WhatCannotBeRightIsNotSent)
{
    // Each é is two bytes in UTF-8, so this is 280 characters in 560 bytes. One more letter is
    // refused below, while the bio alone is accepted at the end, which shows that the limit counts
    // characters.
    std::string long_bio;
    for (int i = 0; i < 280; ++i)
        long_bio += "é";
    // Many of these miss by the least possible: page 51 and page 0, a uuid with one digit too
    // many, 81 letters for a location and 31 for the pronouns. Others differ in case or carry a
    // slash that would change the path.
    const std::pair<std::string, json> cases[] = {
        {"activity_feed", {{"scope", "Friends"}, {"page", 1}}},
        {"activity_feed", {{"scope", "all"}, {"page", 51}}},
        {"notifications_list", {{"page", 0}}},
        {"notification_read", {{"id", "../../account"}}},
        {"person_page", {{"username", "Kora"}}},
        {"person_follow", {{"username", "a/b"}, {"on", true}}},
        {"person_dna_match", {{"username", "ko"}}},
        {"account_device_revoke", {{"id", ""}}},
        {"account_session_revoke", {{"id", std::string(id) + "0"}}},
        {"account_about", {{"bio", long_bio + "e"}}},
        {"account_about", {{"bio", ""}, {"location", std::string(81, 'a')}}},
        {"account_about", {{"bio", ""}, {"pronouns", std::string(31, 'a')}}},
    };
    for (const auto& [command, arguments] : cases)
        EXPECT_EQ(call(command, arguments), "rejected:400") << command;
    // The same command is fine from the main window, as the first test shows; here it comes from a
    // chat window.
    EXPECT_EQ(call("account_read", json::object(), "chat-kora"), "rejected:403");
    // One check covers every case above, including the one from the chat window: nothing may have
    // reached the service.
    EXPECT_THAT(asked(), IsEmpty());

    service->answer("PATCH /app/account/about", "{}");
    EXPECT_EQ(call("account_about", {{"bio", long_bio}}), "{}");
}

TEST_F(SocialTest, APersonsPageIsThereWithoutItsExtras)
{
    // The extras fail in two ways, as a body that is not JSON and as a 500, and both have to end
    // as null.
    service->answer("GET /users/kora/profile", R"({"username":"kora"})");
    service->answer("GET /users/kora/overview", R"({"games":3})");
    service->answer("GET /users/kora/games/common", "<html>");
    service->answer("GET /users/kora/activity", "", 500);
    // The keys come out sorted by name, not in the order in which the parts are listed.
    EXPECT_EQ(call("person_page", {{"username", "kora"}}),
              R"({"activity":null,"common":null,"overview":{"games":3},"profile":{"username":"kora"}})");
    // The four requests run side by side and may arrive in any order.
    EXPECT_THAT(asked(), testing::UnorderedElementsAre("GET /users/kora/profile", "GET /users/kora/overview",
                                                       "GET /users/kora/games/common",
                                                       "GET /users/kora/activity?limit=8"));

    // Whoever may not see a page is still signed in.
    service->answer("GET /users/kora/profile", "", 401);
    // The profile decides alone, so the overview that is still prepared does not help. Its 401 is
    // reported as a 403, and the token stays.
    EXPECT_EQ(call("person_page", {{"username", "kora"}}), "rejected:403");
    EXPECT_TRUE(core->api->has_token());
}

TEST_F(SocialTest, TheNextAccountGetsItsNotes)
{
    EXPECT_EQ(call("community_dnd_set", {{"on", true}}), "null");
    // Signing out runs the listener that make_social has hooked up, which turns the flag off.
    core->sign_out(SignOut::ByPerson);
    EXPECT_FALSE(core->app->do_not_disturb);
}

TEST_F(SocialTest, FriendsAreReadAnewAfterFollowing)
{
    service->answer("GET /app/friends/activity", R"({"now":[],"recent":[],"members":[]})");
    auto nobody = call("friends_activity");
    service->answer("GET /app/friends/activity", R"({"now":[],"recent":[],"members":[
        {"username":"kora","displayName":"Kora","status":"online"}]})");
    // The service already has kora in its answer, yet the earlier list comes back, so it was
    // remembered. That makes the last line of this test meaningful.
    EXPECT_EQ(call("friends_activity"), nobody); // as of a moment ago

    // A follow that fails with 429 reads as "offline" and must not emit the event.
    service->answer("PUT /users/kora/follow", "", 429);
    EXPECT_EQ(call("person_follow", {{"username", "kora"}, {"on", true}}), "offline");
    EXPECT_EQ(shell.count("friends:changed"), 0u);
    service->answer("PUT /users/kora/follow", "", 204);
    EXPECT_EQ(call("person_follow", {{"username", "kora"}, {"on", true}}), "null");
    EXPECT_EQ(shell.count("friends:changed"), 1u);
    // Only forgetting the remembered list can bring kora in here, as the service's answer has not
    // changed since before the follow.
    EXPECT_THAT(call("friends_activity"), testing::HasSubstr("kora"));
}

TEST_F(SocialTest, ANewFaceAndNameAreShownEverywhere)
{
    auto file = pc.folders->root / "me.jpg";
    // The name ends in .jpg but the content begins with the PNG signature. The upload below is
    // called avatar.png with type image/png, so the content decides and not the name.
    ASSERT_TRUE(replace_file(file, "\x89PNG\r\n\x1a\n--"));
    pc.dialogs->files = {file};
    // The page gets a token in place of the picked file and hands it back to account_set_avatar.
    auto token = read_json(call("account_pick_avatar")).at("token");

    service->answer("POST /app/account/avatar", R"({"displayName":"Sam"})");
    service->answer("PATCH /app/account/profile", R"({"displayName":"Sam"})");
    service->answer("GET /profile", R"({"username":"sam","displayName":"Sam","avatarUrl":null,
                                        "rated":1,"library":2,"followers":3})");
    EXPECT_EQ(call("account_set_avatar", {{"token", token}}), R"({"displayName":"Sam"})");
    auto sent = service->await("POST /app/account/avatar").http;
    const std::string boundary = "----pexlo-18fae27693b40000"; // of the time at which tests stand still
    EXPECT_THAT(sent.headers, testing::Contains(testing::Pair("Content-Type",
                                                              "multipart/form-data; boundary=" + boundary)));
    // Compared byte by byte: each boundary line starts with two more dashes than the header's
    // value, the last one also ends with two, and the file's bytes stand unchanged between line
    // breaks.
    EXPECT_EQ(sent.body, "--" + boundary +
                             "\r\nContent-Disposition: form-data; name=\"file\"; filename=\"avatar.png\"\r\n"
                             "Content-Type: image/png\r\n\r\n\x89PNG\r\n\x1a\n--\r\n--" +
                             boundary + "--\r\n");
    EXPECT_EQ(call("account_rename", {{"displayName", "Sam"}}), R"({"displayName":"Sam"})");
    end();
    // Two changes were made, the picture and the name, and two events are expected in all.
    EXPECT_EQ(shell.count("app:changed"), 2u);
}

}
