/*
 * Runs the friends loop against a service that gives prepared answers, and notes who was announced
 * and at what second. A test lays down who is playing, moves the clock by one pause and waits
 * until the loop sleeps again; without that wait it could check before the look is done. Both the
 * toasts and the requests are emptied as they are read, so a check covers what has happened since
 * the one before.
 */
#include "connection/friends.h"

#include <fmt/format.h>

#include "base/time.h"
#include "connection/connection_fixture.h"

namespace pexlo {

namespace {

class FriendsTest : public ConnectionTest {
protected:
    FriendsTest()
    {
        core->connection->friend_began_playing.listen([this](const FriendPlaying& friend_) {
            // The uptime in seconds goes in front, so the checks cover the pauses between toasts
            // as well as the names.
            toasts.push_back(fmt::format("{} {}", clock->uptime().count() / 1000, friend_.username));
        });
        // A look may also repeat the choice about presence, which is a request of its own.
        service->answer("POST /presence", "", 204);
        playing({});
    }

    // Each as a name and how many seconds ago it began.
    void playing(std::vector<std::pair<std::string, int>> friends)
    {
        json now = json::array();
        for (const auto& [name, ago] : friends)
            now.push_back({{"username", name},
                           {"displayName", name},
                           {"game", {{"title", "Foo"}}},
                           {"startedAt", unix_to_rfc3339_utc(clock->unix_seconds() - ago)}});
        service->answer("GET /app/friends/activity", write_json({{"now", now}, {"recent", json::array()}}));
    }
    // Since the last call.
    int looks()
    {
        // Takes the requests of other kinds away too, and counts the looks among them.
        auto asked = service->take_all();
        return static_cast<int>(
            std::ranges::count(asked, "GET /app/friends/activity", &FakeHttp::Asked::request));
    }
    std::vector<std::string> new_toasts() { return std::exchange(toasts, {}); }

    std::vector<std::string> toasts; // "time name"
};

}

TEST_F(FriendsTest, ShowsWhoHasJustBegunToPlay)
{
    playing({{"early", 10}});
    core->connection->friends->begin();
    pass(Seconds(45)); // the first look only learns what goes on

    clock->await_sleepers(1);
    // At the look "long-since" is past the 15 minutes, and "d" would be the fourth toast, so
    // neither is shown.
    playing({{"a", 5}, {"long-since", 1000}, {"b", 5}, {"c", 5}, {"d", 5}});
    // The look is at second 90, and the two pauses of 8 seconds bring "b" and "c" at 98 and 106.
    pass(Seconds(45));
    pass(Seconds(8));
    pass(Seconds(8));
    clock->await_sleepers(1);
    EXPECT_THAT(new_toasts(), testing::ElementsAre("90 a", "98 b", "106 c"));
    // One for the first look and one for the second; the toasts add none.
    EXPECT_EQ(shell.count("friends:changed"), 2u);

    // Nobody is shown twice, and who came too late never.
    pass(Seconds(45));
    clock->await_sleepers(1);
    EXPECT_THAT(new_toasts(), testing::IsEmpty());

    // After some quiet the next look is a first one again.
    core->app->do_not_disturb = true;
    playing({{"quiet", 5}});
    pass(Seconds(45));
    clock->await_sleepers(1);
    core->app->do_not_disturb = false;
    playing({{"e", 5}});
    pass(Seconds(45));
    clock->await_sleepers(1);
    EXPECT_THAT(new_toasts(), testing::IsEmpty());
    playing({{"f", 5}});
    pass(Seconds(45));
    clock->await_sleepers(1);
    EXPECT_THAT(new_toasts(), testing::ElementsAre("286 f"));

    // Whoever has had enough after the first one sees no more.
    playing({{"g", 5}, {"h", 5}});
    // Ends the pause that follows "f", at 294; the look is then at 339.
    pass(Seconds(8));
    pass(Seconds(45));
    clock->await_sleepers(1);
    // The loop is in the pause after "g". It asks again when that is over and leaves "h" out.
    core->app->do_not_disturb = true;
    pass(Seconds(8));
    clock->await_sleepers(1);
    EXPECT_THAT(new_toasts(), testing::ElementsAre("339 g"));
}

TEST_F(FriendsTest, AsksOnlyForWhoWantsToKnowOrIsSeen)
{
    const struct {
        bool toasts, share;
        int wait, looks; // seconds between two looks, if there are any
    } cases[] = {{true, false, 45, 1}, {false, true, 240, 1}, {false, false, 240, 0}};
    core->connection->friends->begin();
    for (auto [toasts, share, wait, expected] : cases) {
        core->app->change_settings([&](Settings& settings) {
            settings.friendToasts = toasts;
            settings.sharePresence = share;
        });
        // 300 seconds are more than the longest pause, so the old wait ends and the next begins
        // under the settings of this case.
        pass(Seconds(300)); // the present wait was begun under other settings
        clock->await_sleepers(1);
        looks();
        // One second short of the pause there must be no look; the second after that brings it, or
        // none where neither setting asks for one.
        pass(Seconds(wait - 1));
        clock->await_sleepers(1);
        EXPECT_EQ(looks(), 0);
        pass(Seconds(1));
        clock->await_sleepers(1);
        EXPECT_EQ(looks(), expected) << toasts << share;
    }
}

TEST_F(FriendsTest, WhoSwitchesTheNotesOnMissesNobodyFromThenOn)
{
    auto want_toasts = [this](bool on) {
        core->app->change_settings([on](Settings& settings) { settings.friendToasts = on; });
    };
    want_toasts(false);
    core->connection->friends->begin();
    clock->await_sleepers(1);
    playing({{"before", 5}});
    // Empties the list, so that the next count holds just what the switch sets off.
    looks();
    want_toasts(true);
    // The clock has not moved: the look comes from the bell, and it learns "before" without
    // showing it.
    clock->await_sleepers(1);
    EXPECT_EQ(looks(), 1);
    playing({{"after", 5}});
    pass(Seconds(45));
    clock->await_sleepers(1);
    EXPECT_THAT(new_toasts(), testing::ElementsAre("45 after"));

    pass(Seconds(8)); // the pause after a toast
    clock->await_sleepers(1);
    looks();
    want_toasts(false);
    playing({{"meanwhile", 5}});
    // Switching off and on again forgets who was seen, so "meanwhile" is found by a first look and
    // not shown.
    want_toasts(true);
    clock->await_sleepers(1);
    EXPECT_EQ(looks(), 1);
    EXPECT_THAT(new_toasts(), testing::IsEmpty());
}

TEST_F(FriendsTest, ThePageGetsAnAnswerOfTheLastHalfMinute)
{
    auto& friends = *core->connection->friends;
    playing({{"a", 5}});
    EXPECT_EQ(friends.activity()->now.size(), 1u);
    clock->advance(Seconds(29));
    // From here on a new request would fail, so the next answer can only be the kept one.
    service->answer("GET /app/friends/activity", "", 503);
    EXPECT_EQ(friends.activity()->now.size(), 1u);
    // Now the answer is exactly 30 seconds old and no longer fresh, so the failing service is
    // asked.
    clock->advance(Seconds(1));
    EXPECT_EQ(friends.activity(), offline());
    core->sign_out(SignOut::ByPerson);
    // Without an account the page is told so, and gets neither an old answer nor the service's
    // failure.
    EXPECT_EQ(friends.activity(), unpaired());
}

}
