/*
 * Runs pairings against a fake service and a clock that the tests move by hand. A test lays out
 * the service's answers, opens a code, lets time pass and then looks at the questions that reached
 * the service and at what the PC kept or told its page. Answers have to be in place before the
 * step that leads to the question. Each pairing gets its own poll secret where several follow one
 * another, so the secret in a question shows which pairing is asking.
 */
#include "connection/pairing.h"

#include "base/time.h"
#include "connection/account.h"
#include "connection/connection_fixture.h"

namespace pexlo {

namespace {

class PairingTest : public ConnectionTest {
protected:
    // The tests begin signed out, so that a token found later can only have come from the pairing.
    PairingTest() { core->api->set_token({}); }

    Result<PairingCode> open(const std::string& code, const std::string& secret, int seconds = 600)
    {
        // Counted from the test's clock, so a negative number gives a code that has already
        // expired by this PC's time.
        auto until = unix_to_rfc3339_utc(clock->unix_seconds() + seconds);
        service->answer("POST /pairing",
                        write_json({{"code", code}, {"pollSecret", secret}, {"expiresAt", until}}));
        return core->connection->pairing->open();
    }

    // The secret that the next question after the approval carries.
    std::string next_question()
    {
        // Two seconds are enough for the next question to fall due. A question without a secret
        // gives an empty text, which fails the comparison instead of throwing.
        pass(Seconds(2));
        return service->await("POST /pairing/collect").body().value("pollSecret", "");
    }
};

constexpr auto profile =
    R"({"username":"sam","displayName":"Sam","avatarUrl":null,"rated":1,"library":2,"followers":3})";
const std::string waiting = R"({"approved":false,"token":null})";

std::string authorization(const FakeHttp::Asked& asked)
{
    for (const auto& [name, value] : asked.http.headers)
        if (name == "Authorization")
            return value;
    return "";
}

}

TEST_F(PairingTest, APcShowsItsCodesUntilItIsApprovedAndThenKnowsItsAccount)
{
    service->answer("POST /link",
                    R"({"id":"00112233-4455-6677-8899-aabbccddeeff","secret":"s","expiresAt":""})");
    service->answer("POST /pairing/collect", waiting);
    auto shown = open("ABCD1234", "only this PC knows");
    ASSERT_TRUE(shown);
    EXPECT_EQ(shown->code, "ABCD1234");
    EXPECT_EQ(core->connection->pairing->code(), "ABCD1234");
    ASSERT_TRUE(shown->qr);
    EXPECT_GE(shown->qr->modules.size(), 45u);
    EXPECT_EQ(service->await("POST /pairing").body(),
              json({{"appVersion", "1.2.3"}, {"name", "TESTPC"}, {"platform", "WINDOWS"}}));
    // The test cannot know the key's value in advance. It checks the decoded length, then takes
    // the key out so that the rest can be compared as a whole.
    auto link = service->await("POST /link").body();
    EXPECT_EQ(base64_decode(link.value("pub", ""))->size(), 32u);
    link.erase("pub");
    EXPECT_EQ(link, json({{"code", "ABCD1234"}, {"pollSecret", "only this PC knows"}, {"role", "NEWCOMER"}}));

    // Neither a service that is away nor a spoilt answer ends it.
    EXPECT_EQ(next_question(), "only this PC knows");
    // No answer at all, a page instead of JSON, and an approval that lacks its token: after each,
    // the same secret must be asked about again.
    for (auto [body, status] : {std::pair("", 503), {"<html>", 200}, {R"({"approved":true})", 200}}) {
        // The asker has to be asleep again before the answer is changed, or the question still
        // under way could get the new one.
        clock->await_sleepers(1);
        service->answer("POST /pairing/collect", body, status);
        EXPECT_EQ(next_question(), "only this PC knows");
    }

    clock->await_sleepers(1);
    service->answer("POST /pairing/collect", R"({"approved":true,"token":"the token"})");
    service->answer("GET /profile", profile);
    core->app->change_settings([](Settings& settings) { settings.launchAtStartup = true; });
    next_question();
    // The profile is asked for with the new token, so the token must be in use before that request
    // goes out.
    EXPECT_EQ(authorization(service->await("GET /profile")), "Bearer the token");
    clock->await_sleepers(1); // the library waits for the launchers
    EXPECT_EQ(core->connection->pairing->code(), std::nullopt);
    end();
    EXPECT_EQ(read_json(pc.secrets->secrets.lock()->at("device-token").reveal())["token"], "the token");
    EXPECT_TRUE(pc.autostart->on);
    // Account and name arrive together here, so the page hears once. When the name comes later it
    // hears twice, as the next test shows.
    EXPECT_EQ(shell.count("app:changed"), 1u);
}

TEST_F(PairingTest, TheAccountsNameMayComeLater)
{
    service->answer("POST /pairing/collect", R"({"approved":true,"token":"the token"})");
    service->answer("GET /profile", "", 503);
    ASSERT_TRUE(open("ABCD1234", "secret"));
    next_question();
    service->await("GET /profile");
    EXPECT_TRUE(core->api->has_token());
    service->answer("GET /profile", profile);
    // Others sleep as well, some of them only until the token is kept: the time passes until the name is
    // asked for.
    auto is_profile = [](const FakeHttp::Asked& asked) { return asked.request == "GET /profile"; };
    // Taking all the requests each round means that an old one is not counted again.
    do
        pass(Seconds(10));
    while (std::ranges::none_of(service->take_all(), is_profile));
    end();
    EXPECT_EQ(shell.count("app:changed"), 2u);
}

TEST_F(PairingTest, GoesOnWithoutACodeForThePhone)
{
    service->answer("POST /link", "", 503);
    auto shown = open("ABCD1234", "secret");
    ASSERT_TRUE(shown);
    EXPECT_FALSE(shown->qr);
}

TEST_F(PairingTest, APcWhoseClockIsHoursOffCanBeSignedIn)
{
    service->answer("POST /pairing/collect", waiting);
    // Pairs of the expiry the service names and the one shown, in seconds from now. Two hours ago
    // and 7800 seconds ahead both become 600, while a plausible 300 is kept.
    for (auto [seconds, shown] : {std::pair(-7200, 600), {7800, 600}, {300, 300}}) {
        auto code = open("ABCD1234", std::to_string(seconds), seconds);
        ASSERT_TRUE(code);
        EXPECT_EQ(parse_rfc3339_secs(code->expiresAt), clock->unix_seconds() + shown);
        EXPECT_EQ(next_question(), std::to_string(seconds));
    }
}

TEST_F(PairingTest, ThePageHearsOfACodeThatTheServiceGaveUpEarly)
{
    // The code has 600 seconds left by its own expiry, so only the 404 can have ended it.
    service->answer("POST /pairing/collect", "", 404);
    ASSERT_TRUE(open("ABCD1234", "secret"));
    next_question();
    end();
    EXPECT_EQ(shell.count("pairing:expired"), 1u);
}

// A new code ends the old one, whatever became of it.
TEST_F(PairingTest, OnlyTheCodeThatIsShownIsAskedAbout)
{
    service->answer("POST /pairing/collect", waiting);
    ASSERT_TRUE(open("FIRST", "first"));
    EXPECT_EQ(next_question(), "first");
    ASSERT_TRUE(open("SECOND", "second"));
    // Several rounds, so that a leftover asker for the first code would have time to show itself.
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(next_question(), "second");

    core->connection->pairing->cancel();
    EXPECT_EQ(core->connection->pairing->code(), std::nullopt);
    ASSERT_TRUE(open("THIRD", "third"));
    clock->await_sleepers(1);
    service->answer("POST /pairing/collect", "", 404); // expired
    EXPECT_EQ(next_question(), "third");
    // The third code ended by itself and was not cancelled. Opening the fourth must work from that
    // state too.
    service->answer("POST /pairing/collect", waiting);
    ASSERT_TRUE(open("FOURTH", "fourth"));
    for (int i = 0; i < 3; ++i)
        EXPECT_EQ(next_question(), "fourth");
}

}
