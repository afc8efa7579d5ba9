/*
 * Runs the library's reports and look-ups against a service played by the fixture, and checks what
 * was asked and what the store keeps. Reports depend on the signal that the launchers have been
 * scanned: the tests raise it by hand, and a report without it would wait. Installed games come
 * from a list that each test fills. Time comes from the fixture's clock, so the 20 hours between
 * reports and the hour a card lasts pass at once.
 */
#include "connection/library_sync.h"

#include <fmt/format.h>

#include "connection/connection_fixture.h"

namespace pexlo {

namespace {

class LibrarySyncTest : public ConnectionTest {
protected:
    // The list grows with each call and replaces the stored one as a whole, so games from an
    // earlier call stay installed. Ids begin at 1 for each source; the source in the key keeps
    // them apart.
    void install(GameSource source, int games)
    {
        for (int i = 1; i <= games; ++i)
            installed.push_back(
                {.external_id = std::to_string(i), .name = fmt::format("Game {}", i), .source = source});
        ASSERT_TRUE(core->store->replace_installed(installed, 1));
    }

    std::vector<ScannedGame> installed;
};

}

TEST_F(LibrarySyncTest, ReportsWhatTheLaunchersHave)
{
    service->answer("POST /library", "", 204);
    core->connection->library->sync();
    clock->await_sleepers(1); // for the launchers: a report of nothing would count for a day
    install(GameSource::Steam, 2);
    install(GameSource::Gog, 1);
    install(GameSource::BattleNet, 1); // never reported
    core->library->games_scanned.emit();
    // Reports go out one per source, in the order of the sync's own list, so Steam comes before
    // GOG whatever the order of installing.
    EXPECT_EQ(service->await("POST /library").body(),
              json({{"appVersion", "1.2.3"},
                    {"games",
                     {{{"displayName", "Game 1"}, {"externalId", "1"}, {"installed", true}},
                      {{"displayName", "Game 2"}, {"externalId", "2"}, {"installed", true}}}},
                    {"source", "STEAM"}}));
    EXPECT_EQ(service->await("POST /library").body()["source"], "GOG");
    end();
    for (const auto& asked : service->take_all())
        EXPECT_NE(asked.request, "POST /library");
}

TEST_F(LibrarySyncTest, TheNextAccountGetsTheGamesAnew)
{
    for (auto [name, value] : {std::pair("gamename", "Foo"), {"path", "C:\\Foo"}})
        pc.registry->texts[std::string("software\\wow6432node\\gog.com\\games\\1\\") + name] = value;
    std::filesystem::create_directories(*pc.drives->to_native("C:\\Foo"));
    // As the first scan it only marks the launchers as read. Signing out takes the mark back, so
    // the report below has to come from the new scan that sync() asks for, which finds the game in
    // the registry.
    core->library->games_scanned.emit();
    core->sign_out(SignOut::ByPerson);
    core->api->set_token(Secret::copy_of("next"));
    core->connection->library->sync();
    service->await("POST /library");
}

TEST_F(LibrarySyncTest, ReportsEvery20Hours)
{
    install(GameSource::Steam, 1);
    install(GameSource::Gog, 1);
    // Without a scan on record, report() would wait for one in this very thread.
    core->library->games_scanned.emit();
    auto now = clock->unix_seconds();
    // Exactly 20 hours after the last report nothing is sent; one second later both sources are,
    // hence two requests. A time that does not read, or one from the future, holds nothing back. A
    // 503 leaves the old time in place, while a 422 counts as heard, since the same list would be
    // refused again.
    const struct {
        std::string last; // report
        int status;       // of the answers
        std::size_t requests;
        std::string kept;
    } cases[] = {
        {std::to_string(now - 20 * 3600), 204, 0, std::to_string(now - 20 * 3600)},
        {fmt::format("+{}", now - 20 * 3600 - 1), 204, 2, std::to_string(now)},
        {"abc", 204, 2, std::to_string(now)},
        {std::to_string(now + 86400), 204, 2, std::to_string(now)}, // by a clock that was ahead
        {"1", 503, 2, "1"},                                         // not heard: the next report tries again
        {"1", 422, 2, std::to_string(now)},
    };
    for (const auto& [last, status, requests, kept] : cases) {
        service->answer("POST /library", "", status);
        ASSERT_TRUE(core->store->kv_set("library_reported_at", last));
        core->connection->library->report();
        EXPECT_EQ(service->take_all().size(), requests) << last << " " << status;
        EXPECT_EQ(core->store->kv_get("library_reported_at"), kept);
    }

    // A launcher's list that was not heard does not wait for a day.
    service->answer("POST /library", [](const HttpRequest& request) {
        // Only Steam's list goes missing. One miss among the sources is enough to keep the old
        // time, so the next report sends them all again.
        return HttpAnswer{.status = read_json(request.body)["source"] == "STEAM" ? 503 : 204};
    });
    ASSERT_TRUE(core->store->kv_set("library_reported_at", "1"));
    core->connection->library->report();
    EXPECT_EQ(core->store->kv_get("library_reported_at"), "1");

    // The next account's library is not held back by a report of nothing.
    core->sign_out(SignOut::ByPerson);
    // Signing out has cleared the mark of the scan, so it is set again before report() is called.
    core->library->games_scanned.emit();
    core->connection->library->report();
    EXPECT_EQ(core->store->kv_get("library_reported_at"), std::nullopt);
}

TEST_F(LibrarySyncTest, APcThatOnlySleepsReportsToo)
{
    service->answer("POST /library", "", 204);
    install(GameSource::Steam, 1);
    core->library->games_scanned.emit();
    core->connection->library->report();
    service->await("POST /library");
    install(GameSource::Steam, 1);
    clock->advance(Hours(21));
    // The second scan is what starts a report by itself; the first one did not. The 21 hours put
    // it past the limit of 20.
    core->library->games_scanned.emit();
    service->await("POST /library");
}

TEST_F(LibrarySyncTest, LearnsAboutEachGameOnce)
{
    install(GameSource::Steam, 250);
    service->answer("POST /app/games/lookup", [](const HttpRequest& request) {
        auto items = read_json(request.body)["items"];
        for (auto& item : items)
            item = {{"key", item["key"]}, {"card", {{"slug", item["externalId"]}, {"title", item["name"]}}}};
        // The left-out game is stored as looked up without a card. Otherwise it would be due again
        // at once, and the batches would not end at 100, 100 and 50.
        items.erase(0); // nothing to say about this one
        return HttpAnswer{.status = 200, .body = write_json({{"items", items}})};
    });
    core->connection->library->look_up();
    std::vector<std::size_t> sizes;
    for (const auto& asked : service->take_all())
        sizes.push_back(asked.body()["items"].size());
    EXPECT_THAT(sizes, testing::ElementsAre(100, 100, 50));
    EXPECT_EQ((*core->store->game("STEAM:250"))->card->title, "Game 250");
    EXPECT_EQ(shell.count("library:changed"), 1u);

    core->connection->library->look_up();
    EXPECT_TRUE(service->take_all().empty());

    // An hour later the cards are the same, which is no news for the page.
    clock->advance(Seconds(3601));
    core->connection->library->look_up();
    EXPECT_EQ(service->take_all().size(), 3u);
    EXPECT_EQ(shell.count("library:changed"), 1u);
}

TEST_F(LibrarySyncTest, AsksGameByGameWhereListsAreNotTaken)
{
    install(GameSource::Steam, 9);
    int questions = 0;
    // The second question's 404 counts as an answer: the game has been looked up and has no card.
    // The 429 at the fifth ends the round but keeps the four results before it, so four games are
    // marked and three of them have cards. A round cut short is not followed by another.
    service->answer("GET /game", [&](const HttpRequest&) {
        if (++questions == 5)
            return HttpAnswer{.status = 429};
        if (questions == 2)
            return HttpAnswer{.status = 404};
        return HttpAnswer{.status = 200, .body = R"({"known":true,"slug":"a"})"};
    });
    core->connection->library->look_up();
    EXPECT_EQ(questions, 5);
    auto games = core->store->library_games();
    ASSERT_TRUE(games);
    EXPECT_EQ(std::ranges::count_if(*games, [](const LocalGame& game) { return game.looked_at.has_value(); }),
              4);
    EXPECT_EQ(std::ranges::count_if(*games, [](const LocalGame& game) { return game.card.has_value(); }), 3);
}

}
