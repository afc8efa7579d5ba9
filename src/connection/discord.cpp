/*
 * Keeps Discord's display in step with the game being played, from one loop on a thread of its
 * own. Each turn works out the wanted activity, compares it with the one last taken by Discord,
 * sends it if they differ, and returns how long to sleep. Changes of the game or the setting
 * merely ring a bell that cuts the sleep short. So the client and the times need no lock, and
 * several quick changes end in one sending of the newest state.
 */
#include "connection/discord.h"

#include <cstdlib>

#include "api/client.h"
#include "base/text.h"
#include "base/thread_name.h"
#include "base/time.h"
#include "connection/connection.h"
#include "core/app_state.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr Milliseconds between_sendings = Seconds(4), after_failure = Seconds(15);

std::string title_of(std::string_view name)
{
    name = trim(name);
    // 100 characters stay whole; 101 become the first 97 and three dots, which makes 100 again.
    return count_chars(name) > 100 ? std::string(first_chars(name, 97)) + "..." : std::string(name);
}

// Discord fetches it itself, and takes no long addresses.
std::optional<std::string> picture_of(const LocalGame& game, const std::string& origin)
{
    // The cover of the game's card goes before art_url, which also serves when the card has no
    // cover.
    auto known = game.card && game.card->coverUrl ? game.card->coverUrl : game.art_url;
    std::string address(trim(known.value_or("")));
    // "/covers/foo.png" is a path on the service and gets its origin. "//elsewhere/foo.png" would
    // name another host, so it is left as it is and fails the next check.
    if (address.starts_with('/') && !address.starts_with("//"))
        address.insert(0, origin);
    if (!address.starts_with("https://") || address.size() > 256 || words(address).size() > 1)
        return std::nullopt;
    return address;
}

}

Discord::Discord(Core& core) : core_(core)
{
    core.app->playing_changed.listen([this] { core_.clock->ring(changed_); });
    core.app->settings_changed.listen([this](const Settings& before, const Settings& now) {
        if (now.discordPresence != before.discordPresence)
            core_.clock->ring(changed_);
    });
}

void Discord::begin(std::string application)
{
    if (application.empty())
        return;
    application_ = std::move(application);
    core_.run([this] {
        name_thread("pexlo-discord");
        // The turn comes before the wait, so a game that is already running is shown at once.
        while (core_.clock->wait(turn(), changed_) != Clock::Woke::Stopping)
            ;
        client_.reset(); // Discord takes the activity away with the connection
    });
}

json Discord::wanted()
{
    auto playing = core_.app->playing.copy();
    // Without a start that can be read there is no activity, as the timestamp below is made from
    // it.
    auto started_at = playing ? parse_rfc3339_secs(playing->startedAt) : std::nullopt;
    if (!core_.app->settings.copy().discordPresence || !started_at ||
        !core_.store->show_playing(playing->key))
        return nullptr;
    auto title = title_of(playing->name);
    // A store that fails counts like a game it does not know: the activity is still shown, with
    // the icon as its picture.
    auto game = core_.store->game(playing->key).value_or(std::nullopt);
    auto picture = game ? picture_of(*game, core_.api->origin()) : std::nullopt;
    auto icon = core_.api->origin() + "/apple-touch-icon.png";
    json assets = {{"large_image", picture.value_or(icon)}, {"large_text", title}};
    if (picture)
        assets.update({{"small_image", icon}, {"small_text", "Pexlo"}});
    return {{"type", 0},
            {"name", title + " with Pexlo"},
            {"details", (core_.connection->recorder_running ? "Clipping " : "Playing ") + title},
            {"state", "with Pexlo"},
            {"timestamps", {{"start", *started_at}}},
            {"assets", assets},
            {"instance", false}};
}

Milliseconds Discord::turn()
{
    // This goes before the comparison: losing the connection empties shown_, so the same activity
    // counts as new and is sent again.
    if (client_ && !client_->is_alive())
        lose_connection();
    auto activity = wanted();
    auto now = core_.clock->uptime();
    // While a game is shown, its picture or the recorder may change without a word.
    auto pause = activity.is_null() ? Milliseconds(Hours(1)) : between_sendings;
    // Holds too when both are null, so no connection is opened just to say that nothing is played.
    if (activity == shown_)
        return pause;
    // After a sending at second 10, a change at second 11 waits 3 seconds more, and the activity
    // is then worked out afresh.
    if (now < next_sending_)
        return next_sending_ - now;
    if (!client_ && now < next_connecting_)
        return next_connecting_ - now;

    if (!client_)
        client_ = DiscordClient::connect(core_, application_);
    if (!client_ || !show(activity)) {
        // With a game to show, the next turn comes after 4 seconds and then sleeps the remaining
        // 11 until a new connection may be tried.
        lose_connection();
        return pause;
    }
    shown_ = activity;
    // The clock is read again because connecting and waiting for the answer may have taken
    // seconds.
    next_sending_ = core_.clock->uptime() + between_sendings;
    if (activity.is_null())
        client_.reset();
    return pause;
}

bool Discord::show(json activity)
{
    using enum DiscordClient::Reply;
    if (activity.is_null() || takes_names_) {
        auto reply = client_->set_activity(activity);
        // A refused activity goes on to a second try without its name. A lost connection ends
        // here, and so does any answer to a null.
        if (activity.is_null() || reply != Refused)
            return activity.is_null() || reply == Taken;
    }
    activity.erase("name");
    if (client_->set_activity(activity) != Taken)
        return false;
    // Set once the nameless activity was taken. If that is refused as well, the name was not the
    // trouble, and it is tried again next time.
    takes_names_ = false;
    return true;
}

void Discord::lose_connection()
{
    client_.reset();
    shown_ = nullptr;
    next_connecting_ = core_.clock->uptime() + after_failure;
}

std::string discord_application()
{
    const char* given = std::getenv("PEXLO_DISCORD_CLIENT_ID");
    return std::string(trim(given ? given : PEXLO_BUILT_IN_DISCORD_CLIENT_ID));
}

}
