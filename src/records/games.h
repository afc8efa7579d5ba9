// Games: in the library of this PC, at the service, and in what the two tell each other.
#pragma once

#include "base/event.h"
#include "records/app.h"

namespace pexlo {

// Statuses and spellings pair up by position, OnHold with "ON_HOLD" as the third of each, so a new
// status goes in the same place in both lists.
enum class LibraryStatus { Playing, Completed, OnHold, Dropped, WantToPlay, InLibrary, Played, Watched };
SPELLINGS(LibraryStatus, "PLAYING", "COMPLETED", "ON_HOLD", "DROPPED", "WANT_TO_PLAY", "IN_LIBRARY", "PLAYED",
          "WATCHED")

// A game as the service knows it.
struct GameCard {
    std::string slug, title;
    std::optional<std::string> coverUrl;
    std::optional<std::int32_t> releaseYear;
    std::optional<double> index;
    std::optional<std::int32_t> yourRating;
    std::optional<LibraryStatus> status;
    bool demo = false;
    // Empty is not the same as 0 minutes, so check it before adding it to a count.
    std::optional<std::int64_t> minutes;
    RECORD(GameCard, slug, title, coverUrl, releaseYear, index, yourRating, status, DEFAULTED(demo),
           DEFAULTED(minutes))
};

// A game found on this PC, or added by hand.
struct LibraryGame {
    std::string key;
    GameSource source{};
    std::string externalId, name;
    bool installed = false;
    // One of three separate counts beside steamMinutes and earlierMinutes; the record adds nothing
    // up, so a total is left to whoever shows it.
    std::int64_t minutes = 0; // counted on this PC
    // A text, while PlayedGame::lastPlayedAt is a number of unix seconds: going from one to the
    // other takes a conversion.
    std::optional<std::string> lastPlayedAt;
    std::optional<GameCard> pexlo; // once the service was asked and knew it
    // Tells apart two reasons for an empty pexlo: false, the service was not asked yet; true, it
    // was asked and did not know the game.
    bool lookedUp = false;
    bool foundOutside = false; // of the launchers' libraries
    std::optional<std::int64_t> steamMinutes;
    std::optional<std::string> artUrl;
    std::int64_t earlierMinutes = 0; // from before Pexlo counted
    RECORD(LibraryGame, key, source, externalId, name, installed, minutes, lastPlayedAt, pexlo, lookedUp,
           foundOutside, steamMinutes, artUrl, earlierMinutes)
};

// The times are texts and the length is a number of its own, so a change to one leaves the other
// as it was. An empty activeMinutes is not the same as 0 active minutes.
struct SessionRow {
    std::string startedAt, endedAt;
    std::int64_t minutes = 0;
    std::optional<std::int64_t> activeMinutes;
    bool uploaded = false;
    RECORD(SessionRow, startedAt, endedAt, minutes, activeMinutes, uploaded)
};

// Each member is DEFAULTED, so an object with just some of these keys can still be read.
struct GameMore {
    std::optional<std::string> heroUrl, description, releaseDate, ageRating, franchise;
    std::vector<std::string> genres, platforms, developers, publishers, screenshots;
    // A missing count and a count of 0 look alike here; averageRating can stay empty instead, as
    // there is no average of nothing.
    std::int64_t reviewCount = 0;
    std::optional<double> averageRating;
    std::optional<std::string> steamId;
    RECORD(GameMore, DEFAULTED(heroUrl), DEFAULTED(description), DEFAULTED(releaseDate), DEFAULTED(ageRating),
           DEFAULTED(franchise), DEFAULTED(genres), DEFAULTED(platforms), DEFAULTED(developers),
           DEFAULTED(publishers), DEFAULTED(screenshots), DEFAULTED(reviewCount), DEFAULTED(averageRating),
           DEFAULTED(steamId))
};

struct RatingFriend {
    std::string username;
    std::optional<std::string> displayName, avatarUrl;
    RECORD(RatingFriend, username, DEFAULTED(displayName), DEFAULTED(avatarUrl))
};

struct FriendRating {
    RatingFriend user;
    std::int64_t value = 0;
    RECORD(FriendRating, user, value)
};

// The page of one game: what this PC and the service know together.
struct GameDetail {
    std::string title;
    std::optional<GameSource> source; // none: not on this PC
    bool installed = false;
    std::optional<GameCard> card;
    std::optional<std::string> summary;
    // ratingCount and minutesOnPexlo also stand in GameInfo, the service's part. minutesHere does
    // not: like sessions, it belongs to what this PC knows.
    std::int64_t ratingCount = 0, minutesOnPexlo = 0, minutesHere = 0;
    std::vector<SessionRow> sessions;
    std::vector<FriendRating> friendRatings;
    std::optional<GameMore> facts;
    RECORD(GameDetail, title, source, installed, card, summary, ratingCount, minutesOnPexlo, minutesHere,
           sessions, friendRatings, facts)
};

// The service's part of it.
struct GameInfo {
    GameCard card;
    std::optional<std::string> summary;
    std::int64_t ratingCount = 0, minutesOnPexlo = 0;
    std::vector<FriendRating> friendRatings;
    std::optional<GameMore> facts;
    RECORD(GameInfo, card, summary, ratingCount, minutesOnPexlo, DEFAULTED(friendRatings), DEFAULTED(facts))
};

// What the service says of one launcher's game.
struct GameFacts {
    // A GameCard needs a slug and a title, so it cannot stand for an unknown game. Here both are
    // optional, and known can be false without made-up texts.
    bool known = false;
    std::optional<std::string> title, slug, coverUrl;
    std::optional<std::int32_t> releaseYear, yourRating;
    std::optional<LibraryStatus> status;
    std::optional<double> index;
    RECORD(GameFacts, known, title, slug, coverUrl, releaseYear, yourRating, status, index)
};

// A list as the service wraps it.
template <class T>
struct Items {
    // The list sits under the key "items" in an object and is not the bare array, also when it is
    // empty.
    std::vector<T> items;
    RECORD(Items, items)
};

// Which of the service's games are these? Asked with Items<LookupItem>, answered with Items<LookupResult>.
struct LookupItem {
    std::string externalId, key, name, source;
    RECORD(LookupItem, externalId, key, name, source)
};

// Brings back neither source nor externalId, so an answer finds its LookupItem by key. An empty
// card means that no game came for that key.
struct LookupResult {
    std::string key;
    std::optional<GameCard> card;
    RECORD(LookupResult, key, card)
};

// endedAt stands before startedAt, the reverse of SessionRow. Both are strings, so values given by
// position in the wrong order would still compile.
struct SessionReport {
    std::optional<std::int64_t> activeMinutes;
    std::string clientRef, displayName, endedAt, externalId, source, startedAt;
    RECORD(SessionReport, activeMinutes, clientRef, displayName, endedAt, externalId, source, startedAt)
};

// appVersion is given once for the whole batch, while each report names its own source, so
// sessions from several launchers fit in one upload.
struct SessionUpload {
    std::string appVersion;
    std::vector<SessionReport> sessions;
    RECORD(SessionUpload, appVersion, sessions)
};

struct LibraryReportGame {
    std::string displayName, externalId;
    bool installed = false;
    RECORD(LibraryReportGame, displayName, externalId, installed)
};

// source holds for the whole list, as LibraryReportGame has none of its own: games from two
// sources take two reports.
struct LibraryReport {
    std::string appVersion;
    std::vector<LibraryReportGame> games;
    std::string source;
    RECORD(LibraryReport, appVersion, games, source)
};

// With hoursRead false, a withHours of 0 does not say that the games have no hours, just that none
// were read.
struct ImportSummary {
    std::uint64_t games = 0, withHours = 0;
    bool hoursRead = false;
    std::uint64_t unnamed = 0;
    RECORD(ImportSummary, games, withHours, hoursRead, unnamed)
};

// The type does not tie summary or error to a stage, so look whether they are there before using
// them.
struct EpicImportStatus {
    std::string stage; // "signing-in", "reading", "done", "failed" or "cancelled"
    std::optional<ImportSummary> summary;
    std::optional<std::string> error;
    RECORD(EpicImportStatus, stage, summary, error)
};

// games is kept beside ids, and nothing here makes it equal to the length of that list.
struct LauncherScan {
    std::string id, name;
    bool found = false;
    std::int64_t games = 0;
    std::optional<std::int64_t> minutes;
    std::string note;
    std::vector<std::string> ids;
    RECORD(LauncherScan, id, name, found, games, minutes, note, ids)
};

struct PlayedGame {
    std::string key, name, source;
    std::int64_t minutes = 0;
    std::optional<std::int64_t> lastPlayedAt; // unix seconds
    bool showPlaying = false;
    RECORD(PlayedGame, key, name, source, minutes, lastPlayedAt, showPlaying)
};

struct ActivityState {
    std::optional<NowPlaying> playing;
    std::vector<PlayedGame> history;
    RECORD(ActivityState, playing, history)
};

// name stands outside game because game may be empty, and the prompt still needs something to call
// it.
struct RatePrompt {
    std::string key;
    std::optional<GameCard> game;
    std::string name;
    std::int64_t minutes = 0;
    RECORD(RatePrompt, key, game, name, minutes)
};

struct RunningProgram {
    std::string exe, name, path;
    RECORD(RunningProgram, exe, name, path)
};

namespace events {
inline constexpr Event<> library_changed{"library:changed"};
// Carries the whole status, while library_changed carries nothing: whoever hears that one has to
// get the library anew.
inline constexpr Event<EpicImportStatus> epic_state{"epic:state"};
}

}
