/*
 * Asks the service what friends play, from a loop and when the page wants to know. Both ways go
 * through fetch(), which keeps the answer for the page and passes the members on to the known
 * people. The loop then compares the answer with seen_, the friends of its last look, and
 * announces who is new. Whenever toasts are not wanted seen_ is emptied, so the next look that may
 * show some learns the present state first and shows nobody.
 */
#include "connection/friends.h"

#include "api/lists.h"
#include "base/thread_name.h"
#include "base/time.h"
#include "connection/connection.h"
#include "connection/people.h"
#include "connection/presence.h"
#include "core/app_state.h"

namespace pexlo {

namespace {

constexpr Milliseconds with_toasts = Seconds(45), without_toasts = Seconds(240); // between two looks
constexpr Milliseconds fresh = Seconds(30);
constexpr Milliseconds between_toasts = Seconds(8);
constexpr std::size_t most_toasts = 3;     // of one look
constexpr std::int64_t news_for = 15 * 60; // seconds

std::string key(const FriendPlaying& playing)
{
    // The start is part of it, so a friend who stops and begins the same game again counts as new.
    return playing.username + "|" + playing.game.title + "|" + playing.startedAt;
}

}

Friends::Friends(Core& core) : core_(core)
{
    // Both are about the account that has left; the next one starts with a first look of its own.
    core.signed_out.listen([this] {
        last_.set(std::nullopt);
        seen_.set(std::nullopt);
    });
    // Who begins to play from now on is to be shown, and the first look only learns what goes on.
    core.app->settings_changed.listen([this](const Settings& before, const Settings& now) {
        if (!now.friendToasts || before.friendToasts)
            return;
        // Emptied before the bell rings, so the look that it wakes is surely a first one.
        seen_.set(std::nullopt);
        core_.clock->ring(toasts_switched_on_);
    });
}

void Friends::begin()
{
    core_.run([this] {
        name_thread("pexlo-friends");
        auto pause = [this] {
            return core_.app->settings.copy().friendToasts ? with_toasts : without_toasts;
        };
        // The wait comes before the look, and its length is chosen when it begins: a change of the
        // settings counts from the next wait on, unless the bell ends this one.
        while (core_.clock->wait(pause(), toasts_switched_on_) != Clock::Woke::Stopping)
            refresh();
    });
}

Result<FriendsActivity> Friends::activity()
{
    // An answer 29 seconds old is given again, one of 30 is not.
    if (auto last = last_.copy(); last && core_.clock->uptime() - last->received < fresh)
        return std::move(last->activity);
    return fetch(Unauthorized::SignsOut);
}

void Friends::refresh()
{
    bool toasts = wants_toasts();
    if (core_.api->has_token())
        core_.connection->presence->repeat_choice();
    // Somebody who wants no toasts but shares their presence still gets the looks, for the page
    // and the other listeners.
    if (!core_.api->has_token() || (!toasts && !core_.app->settings.copy().sharePresence)) {
        seen_.set(std::nullopt);
        return;
    }
    auto activity = fetch(Unauthorized::IsRejected);
    // After a failure seen_ stays as it was, so whoever began in the meantime is still found by
    // the next look that succeeds.
    if (!activity)
        return;
    core_.connection->friends_seen.emit(*activity);
    core_.emit(events::friends_changed);
    if (toasts)
        show_who_began(activity->now);
    else
        seen_.set(std::nullopt);
}

bool Friends::wants_toasts() const
{
    return core_.api->has_token() && core_.app->settings.copy().friendToasts && !core_.app->do_not_disturb;
}

Result<FriendsActivity> Friends::fetch(Unauthorized unauthorized)
{
    // TRY leaves with the error here, and the last good answer is kept.
    auto activity = TRY(fetch_readable<FriendsActivity>(
        *core_.api, {.unauthorized = unauthorized, .path = "/app/friends/activity"}));
    last_.set(Answer{activity, core_.clock->uptime()});
    for (const auto& member : activity.members)
        core_.connection->people->remember({member.username, member.displayName, member.avatarUrl});
    return activity;
}

void Friends::show_who_began(const std::vector<FriendPlaying>& now)
{
    std::set<std::string> present;
    for (const auto& playing : now)
        present.insert(key(playing));
    // Exchanged before the first toast, so those beyond the third are not caught up on later. It
    // also means that an emptying of seen_ during the pauses below is not overwritten.
    auto before = seen_.exchange(std::move(present));
    if (!before)
        return; // The first look only learns what is going on.

    std::size_t shown = 0;
    for (const auto& playing : now) {
        auto started_at = parse_rfc3339_secs(playing.startedAt);
        // A start that cannot be read is passed over, and so is one more than 900 seconds ago.
        if (before->contains(key(playing)) || !started_at ||
            core_.clock->unix_seconds() - *started_at > news_for)
            continue;
        core_.connection->friend_began_playing.emit(playing);
        // After the third toast there is no pause. After an earlier one the wishes are asked
        // again, since 8 seconds are enough to switch the toasts off.
        if (++shown == most_toasts || !core_.clock->wait(between_toasts) || !wants_toasts())
            return;
    }
}

}
