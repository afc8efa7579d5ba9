/*
 * Tells the service what friends may see: the game being played, the line that a game sets through
 * the SDK, and the voice activity. Changes start short tasks and two loops repeat the current
 * state. Each sender reads the settings and the state after taking its lock, so a task that had to
 * wait sends what is true by then. The *_known_ flags record what the service accepted, and
 * repeat_choice() sends again what it did not.
 */
#include "connection/presence.h"

#include "api/client.h"
#include "base/thread_name.h"
#include "base/time.h"
#include "core/app_state.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr Milliseconds sdk_delay = Seconds(3); // games change their line in bursts
constexpr Milliseconds between_activities = Seconds(60), between_games = Minutes(10);

std::string sdk_game_id(const SdkPresence& sdk)
{
    return "sdk:" + sdk.app;
}

// True once the service has accepted it.
bool tell(ApiClient& api, json presence)
{
    return api
        .send({.unauthorized = Unauthorized::IsRejected,
               .method = "POST",
               .path = "/presence",
               .body = std::move(presence)})
        .has_value();
}

}

PresenceReports::PresenceReports(Core& core) : core_(core)
{
    core.app->playing_changed.listen([this] { tell_game(); });
    core.app->settings_changed.listen([this](const Settings& before, const Settings& now) {
        // Other settings do not change what friends may see, so they cause no message.
        if (now.sharePresence == before.sharePresence && now.onboarded == before.onboarded)
            return;
        share_known_ = false;
        // Turning sharing off makes this false until the service accepts the hiding. Turning it on
        // leaves nothing to hide, so it becomes true.
        hide_known_ = now.sharePresence;
        core_.run([this] { tell_choice(); });
    });
    // The next account's friends know nothing yet, and it sits in no voice channel.
    core.signed_out.listen([this] {
        // No message goes out for the emptied activity; the loop in begin() skips it from then on.
        share_known_ = false;
        activity_.set(std::nullopt);
    });
    // Until then, who keeps everything to themselves would be seen as online.
    core.signed_in.listen([this] {
        core_.run([this] {
            if (!core_.app->settings.copy().sharePresence)
                tell_choice();
        });
    });
}

void PresenceReports::begin()
{
    core_.run([this] {
        name_thread("pexlo-activity");
        // The loop ends when wait() returns false. While nothing is set, a round sends nothing.
        while (core_.clock->wait(between_activities))
            if (activity_.copy())
                send_activity();
    });
    core_.run([this] {
        name_thread("pexlo-presence");
        while (core_.clock->wait(between_games))
            if (core_.app->playing.copy())
                send_game();
    });
}

void PresenceReports::tell_game()
{
    core_.run([this] { send_game(); });
}

void PresenceReports::set_sdk(std::optional<SdkPresence> presence)
{
    sdk_.with([&](std::optional<SdkPresence>& current) {
        // The same app keeps its start time through changes of its line, so the time played does
        // not begin anew with each one.
        if (presence)
            presence->startedAt = current && current->app == presence->app
                                      ? current->startedAt
                                      : unix_to_rfc3339_utc(core_.clock->unix_seconds());
        current = std::move(presence);
    });
    // One waiting task serves all changes that arrive meanwhile. With changes at 0, 1 and 2
    // seconds, one message goes out at about 3 and carries the last.
    if (sdk_push_waits_.exchange(true))
        return;
    core_.run([this] {
        if (!core_.clock->wait(sdk_delay))
            return;
        // Cleared before sending: a change that comes during the send then starts its own wait and
        // is not lost.
        sdk_push_waits_ = false;
        send_game();
    });
}

void PresenceReports::set_activity(std::optional<std::string> kind)
{
    // exchange() gives back the old value, so setting the same kind again sends nothing.
    if (activity_.exchange(kind) != kind)
        core_.run([this] { send_activity(); });
}

void PresenceReports::repeat_choice()
{
    bool known = core_.app->settings.copy().sharePresence ? share_known_ : hide_known_;
    if (!known)
        tell_choice();
    if (!game_known_)
        send_game();
}

void PresenceReports::tell_choice()
{
    auto& api = *core_.api;
    std::scoped_lock lock(sending_);
    // Without a token there is no account to hide, which counts as done. A refused or failed
    // message leaves the flag false for repeat_choice().
    if (!core_.app->settings.copy().sharePresence)
        hide_known_ = !api.has_token() || tell(api, {{"clear", true}, {"forget", true}});
    else if (!shares())
        return;
    else if (auto game = shown_game())
        share_known_ = tell(api, *std::move(game));
    else
        share_known_ = tell(api, {{"clear", false}, {"forget", false}, {"share", true}});
}

// Until the first steps have asked, nothing is told: the person may have hidden themselves on another PC.
bool PresenceReports::shares() const
{
    auto settings = core_.app->settings.copy();
    return settings.sharePresence && settings.onboarded;
}

void PresenceReports::send_game()
{
    std::scoped_lock lock(sending_);
    // While nothing is shared, game_known_ stays as it was. Otherwise no game is sent as a clear,
    // so that an ended or hidden game disappears.
    if (shares())
        game_known_ =
            !core_.api->has_token() || tell(*core_.api, shown_game().value_or(json{{"clear", true}}));
}

void PresenceReports::send_activity()
{
    // A lock of its own, so that the activity need not wait for a slow message about a game.
    std::scoped_lock lock(sending_activity_);
    // With sharing off the kind goes out as null, which takes back an activity told earlier.
    auto kind = core_.app->settings.copy().sharePresence ? activity_.copy() : std::nullopt;
    (void)core_.api->send({.unauthorized = Unauthorized::IsRejected,
                           .method = "PUT",
                           .path = "/app/presence/activity",
                           .body = {{"kind", kind ? json(*kind) : json()}}});
}

// The game that friends may see; none when there is none, or when the person keeps it to themselves.
std::optional<json> PresenceReports::shown_game()
{
    auto playing = core_.app->playing.copy();
    // What the SDK says must be allowed twice: under the app's own key and for the library game
    // behind it, which is looked up by name if no key is given. If either is hidden, it is
    // dropped.
    auto sdk = sdk_.copy();
    // One that speaks through a bridge is no game of the library until it is noticed as being played.
    if (sdk && !(core_.store->show_playing("MANUAL:" + sdk_game_id(*sdk)) &&
                 (sdk->library_game.empty() ? core_.store->shows_all_called(sdk->name)
                                            : core_.store->show_playing(sdk->library_game))))
        sdk.reset();

    // With no game noticed, the SDK's own entry stands in as a manual one. A noticed game that is
    // hidden ends it here, even if the SDK's entry could be shown.
    if (!playing) {
        if (!sdk)
            return std::nullopt;
        playing = {.key = "MANUAL:" + sdk_game_id(*sdk),
                   .name = sdk->name,
                   .source = GameSource::Manual,
                   .startedAt = sdk->startedAt};
    } else if (!core_.store->show_playing(playing->key))
        return std::nullopt;
    else if (sdk && !sdk->same_game)
        sdk.reset();

    // Only the first colon divides: "MANUAL:sdk:chess" gives the id "sdk:chess". A key without a
    // colon has no id to send, so nothing is shown.
    auto colon = playing->key.find(':');
    if (colon == std::string::npos)
        return std::nullopt;
    json shown = {{"clear", false},
                  {"displayName", playing->name},
                  {"externalId", playing->key.substr(colon + 1)},
                  {"sdk", nullptr},
                  {"source", spelling(playing->source)},
                  {"startedAt", playing->startedAt}};
    if (sdk)
        shown["sdk"] = {{"app", sdk->app},
                        {"environment", sdk->environment},
                        {"line", sdk->line},
                        {"params", sdk->params}};
    return shown;
}

}
