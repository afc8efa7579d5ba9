/*
 * Drives the telling of presence against a scripted service and compares the JSON bodies that
 * arrive. Two kinds of message share the path "POST /presence": what is being played, or `hidden`,
 * and the person's choice to share, `shared` or `forgotten`. The helpers set up the app's state;
 * some also set off a message, which the test then takes with await. As the bodies are taken in
 * turn, each expected one has to be awaited before the next can be checked.
 */
#include "connection/presence.h"

#include "connection/connection_fixture.h"

namespace pexlo {

namespace {

// Without "forget", which sets it apart from `forgotten`: nothing to see just now, though the
// person still shares.
const json hidden = {{"clear", true}};
const json shared = {{"clear", false}, {"forget", false}, {"share", true}};
const json forgotten = {{"clear", true}, {"forget", true}};

// The settings are marked as onboarded directly, without settings_changed, as nothing is told
// before that.
class PresenceTest : public ConnectionTest {
protected:
    PresenceTest()
    {
        service->answer("POST /presence", "", 204);
        service->answer("PUT /app/presence/activity", "", 204);
        core->app->settings.lock()->onboarded = true;
    }

    // Sets the state only. No playing_changed goes out, so nothing is told until told() or a
    // repeat asks for it.
    void play(std::optional<std::string> key)
    {
        core->app->playing.set(
            key ? std::optional(NowPlaying{*key, "Foo", GameSource::Steam, "2026-01-01T10:00:00Z", {}})
                : std::nullopt);
    }
    // Takes the id without its source: "3" is stored under the key "STEAM:3". A failed ASSERT
    // leaves only this helper, not the test that called it.
    void keep_to_myself(std::string id)
    {
        ASSERT_TRUE(core->store->replace_installed(
            {{.external_id = id, .name = "Foo", .source = GameSource::Steam}}, 1));
        ASSERT_TRUE(core->store->set_show_playing("STEAM:" + id, false));
    }
    json told()
    {
        core->app->playing_changed.emit();
        return service->await("POST /presence").body();
    }
    // Goes through change_settings, whose signal sets off the message, so the tests await it
    // without told().
    void share(bool on)
    {
        core->app->change_settings([&](Settings& settings) { settings.sharePresence = on; });
    }
};

SdkPresence sdk(bool same_game)
{
    return {.app = "app",
            .environment = "live",
            .name = "Bar",
            .line = "Level 3",
            .params = {{"level", 3}},
            .same_game = same_game};
}
// Neither the name nor same_game is in here; the name shows up only as "displayName", when no
// other game is known.
const json sdk_told = {
    {"app", "app"}, {"environment", "live"}, {"line", "Level 3"}, {"params", {{"level", 3}}}};

}

TEST_F(PresenceTest, FriendsSeeWhatThePersonShowsThem)
{
    EXPECT_EQ(told(), hidden);

    // The key is split at its first colon: "STEAM:1:2" gives the source "STEAM" and the id "1:2".
    json foo = {{"clear", false}, {"displayName", "Foo"}, {"externalId", "1:2"},
                {"sdk", nullptr}, {"source", "STEAM"},    {"startedAt", "2026-01-01T10:00:00Z"}};
    play("STEAM:1:2");
    EXPECT_EQ(told(), foo);

    // What a game says of itself belongs to it alone.
    core->connection->presence->set_sdk(sdk(false));
    EXPECT_EQ(told(), foo);
    core->connection->presence->set_sdk(sdk(true));
    foo["sdk"] = sdk_told;
    EXPECT_EQ(told(), foo);

    // A key without a colon names no source, so nothing is shown, although the SDK's presence from
    // above is still set.
    play("no colon");
    EXPECT_EQ(told(), hidden);
    keep_to_myself("3");
    play("STEAM:3");
    EXPECT_EQ(told(), hidden);

    // It speaks through a bridge, by which nobody knows it, and is not noticed yet.
    play(std::nullopt);
    auto bridged = sdk(false);
    // This is still taken for the hidden "Foo", despite the capitals, the sign and the added word.
    // The name decides here: with "Bar" and same_game false, the next test does get its line
    // shown.
    bridged.name = "FOO®: Gold";
    core->connection->presence->set_sdk(bridged);
    EXPECT_EQ(told(), hidden);

    // A game that only its SDK tells of.
    core->connection->presence->set_sdk(sdk(true));
    // With no game to give a start, the test clock's own time stands in "startedAt", and the id is
    // made of "sdk:" and the app.
    EXPECT_EQ(told(), json({{"clear", false},
                            {"displayName", "Bar"},
                            {"externalId", "sdk:app"},
                            {"sdk", sdk_told},
                            {"source", "MANUAL"},
                            {"startedAt", "2027-01-15T08:00:00Z"}}));
}

TEST_F(PresenceTest, AGamesManyMessagesBecomeOne)
{
    for (int level = 1; level <= 5; ++level) {
        auto presence = sdk(false);
        presence.line = "Level " + std::to_string(level);
        core->connection->presence->set_sdk(presence);
    }
    // Five calls came without a pause. After three seconds one message holds the fifth line, and
    // the check at the end shows that the other four do not follow late.
    pass(Seconds(3));
    EXPECT_EQ(service->await("POST /presence").body()["sdk"]["line"], "Level 5");
    end();
    EXPECT_TRUE(service->take_all().empty());
}

// The first answer is slow, and meanwhile the person changes their mind twice.
TEST_F(PresenceTest, TheLastChoiceIsToldLast)
{
    service->hold("POST /presence");
    share(false);
    EXPECT_EQ(service->await("POST /presence").body(), forgotten);
    // Both changes are made while the first request is unanswered. Three changes give three
    // messages, but each says `forgotten`: the `shared` in between is never told, as it was out of
    // date by the time its turn came.
    share(true);
    share(false);
    service->answer("POST /presence", "", 204);
    EXPECT_EQ(service->await("POST /presence").body(), forgotten);
    EXPECT_EQ(service->await("POST /presence").body(), forgotten);
}

TEST_F(PresenceTest, AChoiceIsRepeatedUntilTheServiceAcceptsIt)
{
    auto& presence = *core->connection->presence;
    // Each choice is sent three times: by the change and one repeat, both answered with 503, and
    // by a repeat that gets 204. The fourth call of repeat_choice finds it accepted and sends
    // nothing.
    for (auto [on, told] : {std::pair(false, forgotten), {true, shared}}) {
        service->answer("POST /presence", "", 503);
        share(on);
        EXPECT_EQ(service->await("POST /presence").body(), told);
        presence.repeat_choice();
        EXPECT_EQ(service->await("POST /presence").body(), told);
        service->answer("POST /presence", "", 204);
        presence.repeat_choice();
        EXPECT_EQ(service->await("POST /presence").body(), told);
        presence.repeat_choice();
        EXPECT_TRUE(service->take_all().empty());
    }
    // Another account on this PC shares anew.
    core->sign_out(SignOut::ByPerson);
    core->api->set_token(Secret("another"));
    // The choice was accepted for the account before, which does not count for this one, so it
    // goes out again.
    presence.repeat_choice();
    EXPECT_EQ(service->await("POST /presence").body(), shared);
    // Or keeps everything to themselves, and is seen until the service knows.
    share(false);
    EXPECT_EQ(service->await("POST /presence").body(), forgotten);
    core->sign_out(SignOut::ByPerson);
    core->api->set_token(Secret("a third"));
    // Here the sign-in itself sets off the message, without repeat_choice.
    core->signed_in.emit();
    EXPECT_EQ(service->await("POST /presence").body(), forgotten);
    share(true);
    EXPECT_EQ(service->await("POST /presence").body(), shared);
    // Who shares a game tells of sharing as well; a game that stays hidden does not.
    share(false);
    // Takes the `forgotten` away, or the await at the end would get it instead of `shared`.
    service->await("POST /presence");
    keep_to_myself("3");
    play("STEAM:3");
    share(true);
    EXPECT_EQ(service->await("POST /presence").body(), shared);
}

// Whoever hid themselves on another PC stays hidden when they sign in here.
TEST_F(PresenceTest, NothingIsToldBeforeTheFirstStepsHaveAsked)
{
    // Changes the settings without settings_changed, so that going back to the start tells nothing
    // by itself.
    auto before_them = [this] {
        core->app->settings.with([](Settings& settings) {
            settings.sharePresence = true;
            settings.onboarded = false;
        });
    };
    play("STEAM:1:2");
    for (bool shown : {true, false}) {
        before_them();
        core->app->change_settings([&](Settings& settings) {
            settings.sharePresence = shown;
            settings.onboarded = true;
        });
        // Looks for the key, not its value. A visible game's message has no "forget", whereas
        // `shared` has one that is false, so the game set above is needed here.
        EXPECT_EQ(service->await("POST /presence").body().contains("forget"), !shown);
    }
    before_them();
    // Three occasions that otherwise lead to a message, and none does before onboarding.
    core->signed_in.emit();
    core->app->playing_changed.emit();
    core->connection->presence->repeat_choice();
    end();
    EXPECT_TRUE(service->take_all().empty());
}

// Else friends would see it until it fades.
TEST_F(PresenceTest, AGameThatWasHiddenWhileTheServiceFailedIsTakenAwayLater)
{
    play("STEAM:3");
    EXPECT_EQ(told()["externalId"], "3");
    keep_to_myself("3");
    service->answer("POST /presence", "", 503);
    EXPECT_EQ(told(), hidden);
    service->answer("POST /presence", "", 204);
    auto& presence = *core->connection->presence;
    presence.repeat_choice();
    // The choice goes first, then the `hidden` that was answered with 503. Once both are accepted,
    // another repeat has nothing left to send.
    EXPECT_EQ(service->await("POST /presence").body(), shared);
    EXPECT_EQ(service->await("POST /presence").body(), hidden);
    presence.repeat_choice();
    EXPECT_TRUE(service->take_all().empty());
}

TEST_F(PresenceTest, RefusedPresenceSignsNobodyOut)
{
    // A 401 to a session report signs the person out; one to presence must leave the page's state
    // as it is.
    service->answer("POST /presence", "", 401);
    told();
    end();
    EXPECT_EQ(shell.count("app:changed"), 0u);
}

TEST_F(PresenceTest, RepeatsWhatIsShownBeforeItFades)
{
    core->connection->presence->begin();
    core->connection->presence->set_activity("VOICE");
    EXPECT_EQ(service->await("PUT /app/presence/activity").body(), json({{"kind", "VOICE"}}));
    // The game is set without a signal, so the message about it below comes from the repeating
    // job.
    play("STEAM:1");
    pass(Seconds(60), 2);
    EXPECT_EQ(service->await("PUT /app/presence/activity").body(), json({{"kind", "VOICE"}}));
    pass(Minutes(9), 2);
    EXPECT_EQ(service->await("POST /presence").body()["externalId"], "1");

    share(false);
    service->await("POST /presence");
    clock->await_sleepers(2);
    // Empties the queue once both jobs sleep again, so that what follows stems from the next ten
    // minutes alone.
    service->take_all();
    pass(Minutes(10), 2);
    // Who does not share has the activity repeated as null, and the presence not at all.
    EXPECT_EQ(service->await("PUT /app/presence/activity").body(), json({{"kind", nullptr}}));
    clock->await_sleepers(2);
    EXPECT_TRUE(service->take_all().empty());
}

}
