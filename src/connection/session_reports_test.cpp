/*
 * Runs the reporter's own loop against a scripted service and a clock that moves only when told
 * to. Tests put sessions into the store, let time pass or ring the bell, and then look at the
 * requests, the store and the sync status. The loop works on another thread, so await_sleepers(1)
 * comes before such a look: once the loop sleeps again, it has finished writing. send_last is
 * different, as it sends on the thread that calls it.
 */
#include "connection/session_reports.h"

#include <future>
#include <set>

#include "connection/connection_fixture.h"
#include "library/tracker_access.h"

namespace pexlo {

namespace {

class SessionReportsTest : public ConnectionTest {
protected:
    // The loop first waits five seconds, which leaves each test time to fill the store. That is
    // why most of them begin by passing Seconds(5).
    SessionReportsTest()
    {
        service->answer("POST /sessions", "", 204);
        core->connection->sessions->begin();
    }

    SharedGame game(const std::string& id) const
    {
        return std::make_shared<ScannedGame>(
            ScannedGame{.external_id = id, .name = "Game " + id, .source = GameSource::Steam});
    }
    // Each session lasts 600 seconds, from 22:13:20 to 22:23:20 UTC, of which 480 are active: 8
    // minutes in the report. They go straight into the store, so session_recorded is not emitted
    // and the loop is not woken.
    void play(int sessions, const std::string& id = "1")
    {
        for (int i = 0; i < sessions; ++i)
            EXPECT_TRUE(core->store->record_session({game(id), 1'700'000'000, 1'700'000'600, 480}));
        core->library->refresh_pending_uploads();
    }
};

}

TEST_F(SessionReportsTest, SendsWhatWasPlayed)
{
    play(1);
    pass(Seconds(5));
    auto sent = service->await("POST /sessions").body();
    // Made anew for each session, so the expected body has to borrow it from the one that came.
    auto reference = sent["sessions"][0]["clientRef"];
    EXPECT_EQ(reference.get<std::string>().size(), 36u);
    EXPECT_EQ(sent, json({{"appVersion", "1.2.3"},
                          {"sessions",
                           {{{"activeMinutes", 8},
                             {"clientRef", reference},
                             {"displayName", "Game 1"},
                             {"endedAt", "2023-11-14T22:23:20Z"},
                             {"externalId", "1"},
                             {"source", "STEAM"},
                             {"startedAt", "2023-11-14T22:13:20Z"}}}}}));
    // The request arrives before the loop has noted its success; only when it sleeps again is the
    // status complete.
    clock->await_sleepers(1);
    EXPECT_EQ(core->app->sync.copy(), (SyncStatus{.pending = 0, .lastOkAt = "2027-01-15T08:00:05Z"}));

    // The next one goes out as soon as the tracker has recorded it.
    play(1);
    core->library->session_recorded.emit();
    EXPECT_NE(service->await("POST /sessions").body()["sessions"][0]["clientRef"], reference);
}

TEST_F(SessionReportsTest, AnHourWithoutTheServiceLosesNothing)
{
    std::vector<std::int64_t> tries; // seconds after the start
    auto away = [&](const HttpRequest&) -> std::optional<HttpAnswer> {
        tries.push_back(clock->uptime().count() / 1000);
        // Nobody answers, or a network that wants a sign-in, or a web front.
        constexpr int statuses[] = {0, 200, 302, 404};
        // The try is counted before this, so the first gets 200, then come 302, 404 and no answer
        // at all. Even the 200 counts as a failure, being a page in HTML.
        auto status = statuses[tries.size() % std::size(statuses)];
        if (status == 0)
            return std::nullopt;
        return HttpAnswer{.status = status, .headers = {{"Content-Type", "text/html"}}, .body = "<html>"};
    };
    service->answer("POST /sessions", away);
    play(230);
    for (int i = 0; i < 3600; i += 5)
        pass(Seconds(5));
    clock->await_sleepers(1);
    // The wait doubles within 30 and 900 seconds: 5 becomes 30, then 60, 120, 240, 480 and twice
    // 900. The next try would be at 3635, after the hour.
    EXPECT_THAT(tries, testing::ElementsAre(5, 35, 95, 215, 455, 935, 1835, 2735));
    EXPECT_EQ(core->app->sync.copy(), (SyncStatus{.pending = 230, .offline = true}));
    // The page hears of a change only, so eight failures in a row make one event.
    EXPECT_EQ(shell.count("app:changed"), 1u);

    // It is back, but its first answer gets lost: those sessions come again under the same references.
    std::multiset<std::string> arrived;
    std::vector<std::size_t> sizes;
    service->answer("POST /sessions", [&](const HttpRequest& request) -> std::optional<HttpAnswer> {
        auto sessions = read_json(request.body)["sessions"];
        for (const auto& session : sessions)
            arrived.insert(session["clientRef"]);
        sizes.push_back(sessions.size());
        return sizes.size() == 1
                   ? std::nullopt
                   : std::optional(
                         HttpAnswer{.status = 204, .headers = {{"Content-Type", "text/html"}}, .body = "OK"});
    });
    // The first pass reaches the try whose answer is lost, after which the loop waits 900 seconds
    // again. The second brings all the rest, batch after batch without a wait.
    pass(Seconds(900));
    pass(Seconds(900));
    clock->await_sleepers(1);
    EXPECT_THAT(sizes, testing::ElementsAre(100, 100, 100, 30));
    EXPECT_EQ(std::set<std::string>(arrived.begin(), arrived.end()).size(), 230u);
    // 230 sessions and the first 100 once more; the set above shows that the repeated ones kept
    // their references.
    EXPECT_EQ(arrived.size(), 330u);
    EXPECT_EQ(core->store->pending_session_count(), 0);
    EXPECT_FALSE(core->app->sync.copy().offline);
    EXPECT_EQ(shell.count("app:changed"), 2u);
}

TEST_F(SessionReportsTest, RefusedSessionsAreNotSentAgain)
{
    service->answer("POST /sessions", "", 422);
    play(1);
    pass(Seconds(5));
    clock->await_sleepers(1);
    // A batch of one cannot be halved, so the refused session is marked as uploaded and no longer
    // waits.
    EXPECT_EQ(core->store->pending_session_count(), 0);
}

TEST_F(SessionReportsTest, ARefusedPlayCostsNoOther)
{
    std::vector<std::string> arrived;
    service->answer("POST /sessions", [&](const HttpRequest& request) {
        std::vector<std::string> ids;
        for (const auto& session : read_json(request.body)["sessions"])
            ids.push_back(session["externalId"]);
        if (std::ranges::count(ids, "bad"))
            return HttpAnswer{.status = 422};
        arrived.insert(arrived.end(), ids.begin(), ids.end());
        return HttpAnswer{.status = 204};
    });
    // All three go first and are refused, so the batch is halved to one and "1" arrives. It then
    // doubles to two, "bad" and "2" are refused, and "bad" goes alone and is given up. Last comes
    // "2".
    for (auto id : {"1", "bad", "2"})
        play(1, id);
    pass(Seconds(5));
    clock->await_sleepers(1);
    EXPECT_THAT(arrived, testing::ElementsAre("1", "2"));
    EXPECT_EQ(core->store->pending_session_count(), 0);
}

TEST_F(SessionReportsTest, APlayFromTheServicesFutureCountsAsJustEnded)
{
    constexpr auto now = "2023-11-14T22:20:00Z";
    json told;
    service->answer("POST /sessions", [&](const HttpRequest& request) {
        told = read_json(request.body)["sessions"][0];
        // Times of this form, all in UTC and equally long, sort as text just as they do in time.
        return HttpAnswer{.status = told["endedAt"] > json(now) ? 422 : 204,
                          .headers = {{"Date", "Tue, 14 Nov 2023 22:20:00 GMT"}}};
    });
    play(1);
    pass(Seconds(5));
    clock->await_sleepers(1);
    // The play ended at 22:23:20, after the service's 22:20:00. It is sent again as ending a
    // minute before that answer, and its start moves back by the same 260 seconds, so it stays ten
    // minutes long.
    EXPECT_EQ(told["endedAt"], "2023-11-14T22:19:00Z");
    EXPECT_EQ(told["startedAt"], "2023-11-14T22:09:00Z");
}

// People set the PC's clock ahead, to shorten waits in games.
TEST_F(SessionReportsTest, PlaysGoWhenTheyAreOldByTheServicesClockToo)
{
    // The cases build on each other in one store. By the first date the play is under an hour old
    // and stays; without a date nothing goes, which makes two; by the last date both are old and
    // are removed.
    const struct {
        const char* date;
        std::size_t left;
    } cases[] = {{"Tue, 14 Nov 2023 23:00:00 GMT", 1}, {"", 2}, {"Fri, 15 Jan 2027 08:00:00 GMT", 0}};
    for (const auto& [date, left] : cases) {
        service->answer("POST /sessions", [=](const HttpRequest&) {
            return HttpAnswer{.status = 204, .headers = {{"Date", date}}};
        });
        play(1);
        core->connection->sessions->send_last();
        EXPECT_EQ(core->store->game_sessions("STEAM:1", 8)->size(), left) << date;
    }
}

TEST_F(SessionReportsTest, WaitsForSomebodyToSignIn)
{
    core->api->set_token({});
    play(1);
    pass(Seconds(5));
    // The loop must have found no token and begun its wait of 30 seconds before one is set, or the
    // pass below might not wake it.
    clock->await_sleepers(1);
    EXPECT_TRUE(service->take_all().empty());
    core->api->set_token(Secret::copy_of("token"));
    pass(Seconds(30));
    service->await("POST /sessions");
}

TEST_F(SessionReportsTest, TheLastReportHoldsWhatWaitsAndWhatStillRuns)
{
    play(1);
    // 1200 active seconds are the 20 minutes expected below. The lock lasts for this statement
    // only, so send_last can take it again.
    tracker_of(*core->library).lock()->add_game(*game("2"), 1'700'001'000, 1200, 1'700'002'800);
    core->connection->sessions->send_last();
    auto sent = service->await("POST /sessions").body()["sessions"];
    ASSERT_EQ(sent.size(), 2u);
    EXPECT_EQ(sent[1]["activeMinutes"], 20);

    // Should the account stay, those minutes do not count again.
    auto running = tracker_of(*core->library).lock()->open_sessions().at(0);
    // The running game was recorded up to this moment and goes on from there with nothing counted.
    EXPECT_EQ(running.started_at, 1'700'002'800);
    EXPECT_EQ(running.active_secs, 0);
}

TEST_F(SessionReportsTest, ASignOutWaitsForAServiceThatIsBusyForAMoment)
{
    service->answer("POST /sessions", "", 503);
    play(1);
    auto last = std::async([&] { core->connection->sessions->send_last(); });
    // One sleeper is the loop, the other send_last between two tries. Only then is the answer
    // changed, so the first try has surely met the 503.
    clock->await_sleepers(2);
    service->answer("POST /sessions", "", 204);
    clock->advance(Seconds(1));
    last.get();
    EXPECT_EQ(core->store->pending_session_count(), 0);
}

TEST_F(SessionReportsTest, AsksForARatingWhereOneIsMissing)
{
    tracker_of(*core->library).lock()->scan(clock->unix_seconds());
    std::vector<RatePrompt> asked;

    // A 404 is an answer, and settles that there is nothing to ask. A 503 is none, so the game
    // stays pending for another time.
    const struct {
        std::string id, facts, state;
        int status = 200;
    } cases[] = {
        {"unknown", R"({"known":false})", "skipped"},
        {"refused", "", "skipped", 404},
        {"rated", R"({"known":true,"slug":"a","yourRating":8})", "skipped"},
        {"completed", R"({"known":true,"slug":"a","status":"COMPLETED"})", "skipped"},
        {"offline", "", "pending", 503},
        {"wanted", R"({"known":true,"slug":"a","title":"A","status":"WANT_TO_PLAY"})", "shown"},
        {"new", R"({"known":true,"slug":"a"})", "shown"},
    };
    clock->await_sleepers(1);
    for (const auto& [id, facts, state, status] : cases) {
        // The session is sent first, as the loop asks for a rating only when nothing is left to
        // send.
        play(1, id);
        ASSERT_TRUE(core->store->set_prompt_state("STEAM:" + id, "pending"));
        service->answer("GET /game", facts, status);
        core->connection->sessions->send_soon();
        EXPECT_EQ(service->await("GET /game").query, "source=STEAM&externalId=" + id);
        clock->await_sleepers(1);
        EXPECT_EQ((*core->store->game("STEAM:" + id))->prompt_state, state) << id;
        // Takes the prompt out, since an open one would keep the next case from asking.
        if (auto prompt = core->app->rate_prompt.exchange(std::nullopt))
            asked.push_back(*prompt);
        // Else the offline game, still pending, could be looked up again in the following rounds.
        ASSERT_TRUE(core->store->set_prompt_state("STEAM:" + id, "none"));
    }
    ASSERT_EQ(asked.size(), 2u);
    // The card has lost its WANT_TO_PLAY, which is cleared before asking. The 10 minutes are the
    // whole 600 seconds, not the 8 active ones.
    EXPECT_EQ(asked[0], (RatePrompt{"STEAM:wanted", GameCard{.slug = "a", .title = "A"}, "Game wanted", 10}));
    EXPECT_EQ(asked[1].game->title, "Game new");

    // Neither while a question is open nor in the middle of a game nor when the person wants none.
    ASSERT_TRUE(core->store->set_prompt_state("STEAM:new", "pending"));
    // From here "STEAM:new" stays pending, and each step takes away the last obstacle before it
    // sets the next, so that one alone holds the question back.
    core->app->rate_prompt.set(asked[0]);
    core->connection->sessions->send_soon();
    clock->await_sleepers(1);
    EXPECT_EQ(core->app->rate_prompt.exchange(std::nullopt), asked[0]);
    core->app->playing.set(NowPlaying{.key = "STEAM:2"});
    core->connection->sessions->send_soon();
    clock->await_sleepers(1);
    EXPECT_FALSE(core->app->rate_prompt.copy());
    core->app->playing.set(std::nullopt);
    // `playing` is empty here: a process running from an installed game's folder is enough to
    // count as being in a game.
    tracker_of(*core->library).lock()->set_library({{.external_id = "2", .install_dir = "C:\\Two"}});
    pc.processes->add(50, "C:\\Two\\two.exe"); // it began a moment ago
    core->connection->sessions->send_soon();
    clock->await_sleepers(1);
    EXPECT_FALSE(core->app->rate_prompt.copy());
    pc.processes->end(50);
    core->app->change_settings([](Settings& settings) { settings.ratePrompts = false; });
    core->connection->sessions->send_soon();
    clock->await_sleepers(1);
    EXPECT_FALSE(core->app->rate_prompt.copy());
}

}
