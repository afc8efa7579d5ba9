// Friends: what they play, and what they did.
#pragma once

#include "base/event.h"

namespace pexlo {

// Without a `slug` or `coverUrl` the game can still be named, since `title` is the one field here
// that is not optional. FriendPlaying, FriendMember and ActivityItem all carry this record, so a
// change to its fields alters the JSON of each of them.
struct FriendGame {
    std::optional<std::string> slug;
    std::string title;
    std::optional<std::string> coverUrl;
    RECORD(FriendGame, slug, title, coverUrl)
};

struct FriendPlaying {
    std::string username, displayName;
    std::optional<std::string> avatarUrl;
    FriendGame game;
    std::string startedAt;
    RECORD(FriendPlaying, username, displayName, avatarUrl, game, startedAt)
};

// `game` is optional here, unlike in FriendPlaying, so check it before use. `activity` and
// `detail` are DEFAULTED: an answer that leaves them out still reads, and both stay none.
struct FriendMember {
    std::string username, displayName;
    std::optional<std::string> avatarUrl;
    std::string status;
    std::optional<FriendGame> game;
    std::optional<std::string> since, lastOnline, activity, detail;
    RECORD(FriendMember, username, displayName, avatarUrl, status, game, since, lastOnline,
           DEFAULTED(activity), DEFAULTED(detail))
};

// `members` may be absent from the text and is then empty, while `now` and `recent` have no such
// fallback.
struct FriendsActivity {
    std::vector<FriendPlaying> now, recent;
    std::vector<FriendMember> members;
    RECORD(FriendsActivity, now, recent, DEFAULTED(members))
};

struct ActivityPerson {
    std::string username, displayName;
    std::optional<std::string> avatarUrl;
    bool you = false;
    RECORD(ActivityPerson, username, displayName, avatarUrl, you)
};

// `rating` is optional so that no rating stays distinct from a rating of 0. `who` must be there;
// `target` may be none.
struct ActivityItem {
    std::string id, type, at;
    ActivityPerson who;
    std::optional<FriendGame> game;
    std::optional<ActivityPerson> target;
    std::optional<std::int32_t> rating;
    std::optional<std::string> excerpt;
    RECORD(ActivityItem, id, type, at, who, game, target, rating, excerpt)
};

struct ActivityPage {
    std::vector<ActivityItem> items;
    std::int32_t page = 0;
    bool more = false;
    RECORD(ActivityPage, items, page, more)
};

namespace events {
// Carries no data, so a listener learns only that something changed and has to get the new state
// elsewhere.
inline constexpr Event<> friends_changed{"friends:changed"};
}

}
