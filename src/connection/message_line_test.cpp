/*
 * Runs the message loop against a scripted service and a clock that the tests move by hand, and
 * checks what it asks for, tells and remembers. The fixture answers the PC's reports and the inbox
 * beforehand, while the poll is left to the test, which can look at the query before it gives an
 * answer. Tests that wait for sleepers do so because the loop has by then dealt with the last
 * answer.
 */
#include "connection/message_line.h"

#include <future>

#include "connection/connection_fixture.h"
#include "connection/session_reports.h"

namespace pexlo {

namespace {

// Two different cursors, so that a query shows where each went: 10 as after, 20 as sig.
constexpr auto inbox = R"({"items":[],"unread":0,"cursor":10,"signalCursor":20})";

class MessageLineTest : public ConnectionTest {
protected:
    MessageLineTest()
    {
        for (auto request : {"PUT /app/remote/allowed", "PUT /app/device/wake", "PUT /app/device/specs"})
            service->answer(request, "", 204);
        service->answer("GET /app/messages/inbox", inbox);
        service->hold("GET /app/messages/poll");
    }
    void begin() { core->connection->messages->begin(); }
    std::string next_poll() { return service->await("GET /app/messages/poll").query; }
    void news(std::string cursors)
    {
        // An answer with neither items nor signals counts as empty, so the loop pauses before the
        // next poll. The cursors come as raw JSON members, and signalCursor may be left out.
        service->answer("GET /app/messages/poll", R"({"items":[],)" + cursors + "}");
    }
};

}

// The message cursor follows the service even backwards, from 10 to 5, while the signal cursor
// keeps the larger of 20 and 15.
TEST_F(MessageLineTest, GoesOnWhereTheLastAnswerEnded)
{
    begin();
    EXPECT_EQ(next_poll(), "after=10&sig=20&wait=15");
    // The service answers at once, and with nothing: it is asked again after some seconds.
    news(R"("cursor":5,"signalCursor":15)");
    clock->await_sleepers(1);
    EXPECT_TRUE(service->take_all().size() <= 5); // the reports, the inbox, the own keys
    service->hold("GET /app/messages/poll");
    pass(Milliseconds(4500));
    EXPECT_EQ(next_poll(), "after=5&sig=20&wait=15");
}

TEST_F(MessageLineTest, AnAnswerThatNeverReadsIsPassedOver)
{
    begin();
    next_poll();
    // The new cursors show below when the inbox was read a second time: after five unreadable
    // answers to the same cursors the loop drops them and starts over.
    service->answer("GET /app/messages/inbox", R"({"items":[],"unread":0,"cursor":11,"signalCursor":21})");
    service->answer("GET /app/messages/poll", "<html>");
    for (int again = 0; again < 4; ++again) {
        pass(Seconds(3));
        EXPECT_EQ(next_poll(), "after=10&sig=20&wait=15");
    }
    pass(Seconds(3));
    EXPECT_EQ(next_poll(), "after=11&sig=21&wait=15");
}

// Before the inbox was read, and while the service was away, an open chat may have lacked something.
TEST_F(MessageLineTest, OpenChatsHearWhenToReadAgain)
{
    auto hints = [&] {
        clock->await_sleepers(1);
        return told("messages:missed").size();
    };
    news(R"("cursor":10)");
    begin();
    EXPECT_EQ(hints(), 1);
    service->answer("GET /app/messages/poll", "", 503);
    pass(Milliseconds(4500));
    EXPECT_EQ(hints(), 0);
    news(R"("cursor":10)");
    // The first answer after the failure tells all chats to read again; the second has no failure
    // before it.
    for (auto expected : {1, 0}) {
        pass(Seconds(15));
        EXPECT_EQ(hints(), expected);
    }
    // The name waits for an answered poll, goes out once and is off the list by the next round.
    core->connection->messages->read_again("kora");
    for (const auto& expected : {std::vector{json{"kora"}}, {}}) {
        pass(Milliseconds(4500));
        clock->await_sleepers(1);
        EXPECT_EQ(told("messages:unreadable"), expected);
    }
}

// The window says "Offline" until then.
TEST_F(MessageLineTest, PlaysGoOutAsSoonAsTheServiceIsBack)
{
    auto game = std::make_shared<ScannedGame>(ScannedGame{.external_id = "1", .name = "Foo"});
    ASSERT_TRUE(core->store->record_session({game, 1'700'000'000, 1'700'000'600, 480}));
    for (auto request : {"POST /sessions", "GET /app/messages/poll"})
        service->answer(request, "", 503);
    core->connection->sessions->begin();
    begin();
    for (int passed = 0; passed < 600; passed += 5)
        pass(Seconds(5), 2);
    clock->await_sleepers(2);
    EXPECT_TRUE(core->app->sync.copy().offline);

    service->answer("POST /sessions", "", 204);
    // The first answered poll has the sessions sent soon, by way of note_answer(), and their
    // arrival ends the offline state.
    news(R"("cursor":10)");
    for (int passed = 0; passed < 180; passed += 5)
        pass(Seconds(5), 2);
    clock->await_sleepers(2);
    EXPECT_FALSE(core->app->sync.copy().offline);
}

TEST_F(MessageLineTest, KeysThatABusyServiceDidNotTellOfAreLookedForAgain)
{
    service->answer("GET /app/e2e/me", "", 503);
    begin();
    next_poll();
    // Drops the first, failed question for the keys, so that only a new one can end the wait
    // below.
    service->take_all();
    news(R"("cursor":10)");
    service->await("GET /app/e2e/me");
}

TEST_F(MessageLineTest, TheNextAccountBeginsWithItsOwnInbox)
{
    begin();
    next_poll();
    service->take_all();
    // The loop still waits in a poll of the old account. Its next turn finds that the account has
    // left and drops the cursors.
    core->sign_out(SignOut::ByPerson);
    core->api->set_token(Secret::copy_of("next"));
    service->answer("GET /app/messages/inbox", R"({"items":[],"unread":0,"cursor":1,"signalCursor":2})");
    service->answer("GET /app/messages/poll", [](const HttpRequest& request) {
        // A poll with the old token is refused, and that refusal must not sign out the account
        // that came after it.
        bool old = std::ranges::count(request.headers,
                                      std::pair<std::string, std::string>("Authorization", "Bearer session"));
        return HttpAnswer{.status = old ? 401 : 200, .body = R"({"items":[],"cursor":1})"};
    });
    service->await("GET /app/messages/inbox");
    EXPECT_EQ(next_poll(), "after=1&sig=2&wait=15");
    EXPECT_TRUE(core->api->has_token());
}

TEST_F(MessageLineTest, ARefusedSessionEndsAtOnce)
{
    begin();
    next_poll();
    std::promise<void> gone;
    core->signed_out.listen([&] { gone.set_value(); });
    service->answer("GET /app/messages/poll", "", 401);
    // The sign-out happens on the loop's thread, so the token is looked at only once it was told.
    gone.get_future().wait();
    EXPECT_FALSE(core->api->has_token());
}

TEST_F(MessageLineTest, ThePhoneMayWakeAPcThatItMayControl)
{
    // The flag says wireless. Cables come first, then the lower address: 02, 02, 03, 01. Without
    // the repeated one and cut to two, 02 and 03 are left.
    pc.network->adapters = {{"0A:00:00:00:00:01", true},
                            {"0A:00:00:00:00:03", false},
                            {"0A:00:00:00:00:02", false},
                            {"0A:00:00:00:00:02", false}};
    begin();
    EXPECT_EQ(service->await("PUT /app/remote/allowed").body(), json({{"allowed", false}}));
    EXPECT_EQ(service->await("PUT /app/device/wake").body(), json({{"macs", json::array()}}));
    EXPECT_EQ(service->await("PUT /app/device/specs").body()["cpu"], "Test Processor");

    core->app->change_settings([](Settings& settings) { settings.phoneRemote = true; });
    EXPECT_EQ(service->await("PUT /app/remote/allowed").body(), json({{"allowed", true}}));
    EXPECT_EQ(service->await("PUT /app/device/wake").body(),
              json({{"macs", {"0A:00:00:00:00:02", "0A:00:00:00:00:03"}}}));
}

TEST_F(MessageLineTest, WhoSignsInAgainMayStillUseThePhone)
{
    core->app->change_settings([](Settings& settings) { settings.phoneRemote = true; });
    begin();
    next_poll();
    service->take_all();
    // Signing out sets the count of reports back to 0, so the unchanged setting is told again for
    // the next account.
    core->sign_out(SignOut::ByPerson);
    core->api->set_token(Secret::copy_of("next"));
    service->answer("GET /app/messages/poll", R"({"items":[],"cursor":1})");
    service->await("GET /app/messages/inbox");
    EXPECT_EQ(service->await("PUT /app/remote/allowed").body(), json({{"allowed", true}}));
}

TEST_F(MessageLineTest, RefusedReportsOfThePcSignNobodyOut)
{
    for (auto request : {"PUT /app/remote/allowed", "PUT /app/device/wake", "PUT /app/device/specs"})
        service->answer(request, "", 403);
    begin();
    next_poll();
    EXPECT_TRUE(core->api->has_token());
}

TEST(PollPause, GrowsWhileTheServiceIsAway)
{
    PollPause pause;
    auto between = [&](const std::unexpected<Error>& failure, int seconds) {
        auto wait = pause.after(failure.error());
        // The pause may stray by half: for 10 seconds, 5 passes and 15 does not.
        EXPECT_GE(wait, Seconds(seconds) / 2);
        EXPECT_LT(wait, Seconds(seconds) * 3 / 2);
    };
    for (int seconds : {10, 20, 40, 80, 120, 120})
        between(offline(), seconds);
    // These refusals have lengths of their own here and leave the growth alone: offline is at 120
    // again afterwards.
    between(rejected(502), 2);
    between(rejected(404), 600);
    between(rejected(400), 60);
    between(offline(), 120);
    pause.answered();
    between(offline(), 10);
    for (int seconds : {20, 40, 80, 120, 120}) // by a web front: it was there before
        between(rejected(404), seconds);

    // Without any answer before, the same refusal climbs past 120 to 600.
    pause = {};
    for (int seconds : {10, 20, 40, 80, 120, 600, 600})
        between(rejected(404), seconds);
}

}
