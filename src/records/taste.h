// Taste: what the service makes of the games that people played and rated.
#pragma once

#include "base/record.h"

namespace pexlo {

// Ready comes first and is therefore what `DnaState{}` yields. The spellings below follow the same
// order, so a new state needs its text at the matching position.
enum class DnaState { Ready, Building, TheirsBuilding, Objected, Unavailable };
SPELLINGS(DnaState, "READY", "BUILDING", "THEIRS_BUILDING", "OBJECTED", "UNAVAILABLE")

// A state that this version does not know reads as Unavailable.
template <>
struct Value<DnaState> {
    // Returns false for JSON that is neither a string nor a map, such as null. Spellings must
    // match exactly: "ready" in small letters reads as Unavailable.
    static bool read(Reading&, const ParsedJson&, DnaState&);
    static void write(JsonWriter& writer, DnaState value) { writer.text(spelling(value)); }
};

struct DnaGame {
    std::string slug, title;
    std::optional<std::string> coverUrl;
    RECORD(DnaGame, slug, title, DEFAULTED(coverUrl))
};

// Only `words` has to be present. A missing `strength` reads as 0 and cannot be told from a real
// 0.
struct DnaTrait {
    std::string key, group, words;
    double strength = 0;
    std::vector<DnaGame> games;
    RECORD(DnaTrait, DEFAULTED(key), DEFAULTED(group), words, DEFAULTED(strength), DEFAULTED(games))
};

// The three counts read as 0 when absent, so check `of` before dividing by it.
struct DnaRisk {
    std::string key, words;
    std::uint32_t of = 0, notForYou = 0, forYou = 0;
    RECORD(DnaRisk, DEFAULTED(key), words, DEFAULTED(of), DEFAULTED(notForYou), DEFAULTED(forYou))
};

// `state` is the one field without a fallback. Its initial value is Ready, so a DEFAULTED state
// would make an answer that lacks it look finished. With {"state":"BUILDING"} alone, the counts
// are 0 and the lists empty.
struct MemberDna {
    DnaState state{};
    std::uint32_t games = 0, needed = 0;
    std::vector<DnaTrait> goFor, steerAround;
    std::vector<DnaRisk> putsYouOff, fineWith;
    std::vector<DnaGame> rateNext;
    std::uint32_t fromHours = 0;
    RECORD(MemberDna, state, DEFAULTED(games), DEFAULTED(needed), DEFAULTED(goFor), DEFAULTED(steerAround),
           DEFAULTED(putsYouOff), DEFAULTED(fineWith), DEFAULTED(rateNext), DEFAULTED(fromHours))
};

// Unlike DnaTrait, this has no list of games.
struct GameTrait {
    std::string key, group, words;
    bool much = false;
    double strength = 0;
    RECORD(GameTrait, DEFAULTED(key), DEFAULTED(group), words, DEFAULTED(much), DEFAULTED(strength))
};

struct GameRisk {
    std::string key, words;
    double strength = 0;
    RECORD(GameRisk, DEFAULTED(key), words, DEFAULTED(strength))
};

struct DnaReason {
    std::string key, group, words;
    RECORD(DnaReason, DEFAULTED(key), DEFAULTED(group), words)
};

// `percentile` is optional so that an unknown rank differs from rank 0. `because` and `against`
// share the type DnaReason, while `careful` holds DnaRisk with its counts.
struct DnaFit {
    DnaState state{};
    std::optional<std::string> level;
    std::optional<std::uint32_t> percentile;
    std::vector<DnaReason> because, against;
    std::vector<DnaRisk> careful;
    RECORD(DnaFit, state, DEFAULTED(level), DEFAULTED(percentile), DEFAULTED(because), DEFAULTED(against),
           DEFAULTED(careful))
};

// There are two states here, the record's own and the one inside `fit`, and each is read by
// itself. An unknown spelling in `fit` makes only that one Unavailable. Check that `fit` is there
// before looking at its state.
struct GameDna {
    DnaState state{};
    std::vector<GameTrait> traits;
    std::vector<GameRisk> risks;
    std::optional<DnaFit> fit;
    RECORD(GameDna, state, DEFAULTED(traits), DEFAULTED(risks), DEFAULTED(fit))
};

struct DnaDifference {
    std::string key, group, words;
    bool youMore = false;
    RECORD(DnaDifference, DEFAULTED(key), DEFAULTED(group), words, DEFAULTED(youMore))
};

// Either shelf may be none independently of the other.
struct DnaTogether {
    std::string slug, title;
    std::optional<std::string> coverUrl;
    bool coop = false;
    std::optional<std::string> yourShelf, theirShelf;
    RECORD(DnaTogether, slug, title, DEFAULTED(coverUrl), DEFAULTED(coop), DEFAULTED(yourShelf),
           DEFAULTED(theirShelf))
};

// `similarity` is optional here, so a missing value stays none; in DnaFriend it reads as 0
// instead.
struct DnaMatch {
    DnaState state{};
    std::optional<std::string> level;
    std::optional<double> similarity;
    std::vector<DnaTrait> bothGoFor;
    std::vector<DnaDifference> differ;
    std::vector<DnaTogether> playTogether;
    RECORD(DnaMatch, state, DEFAULTED(level), DEFAULTED(similarity), DEFAULTED(bothGoFor), DEFAULTED(differ),
           DEFAULTED(playTogether))
};

// Only `username` is certain to be there, so whoever shows a friend needs it as the fallback for a
// missing `displayName`.
struct DnaFriend {
    std::string username;
    std::optional<std::string> displayName, avatarUrl, level;
    double similarity = 0;
    std::optional<std::string> shared;
    RECORD(DnaFriend, username, DEFAULTED(displayName), DEFAULTED(avatarUrl), DEFAULTED(level),
           DEFAULTED(similarity), DEFAULTED(shared))
};

// An empty list has no meaning by itself: look at `state` to tell a finished answer without
// friends from one still being built.
struct DnaFriends {
    DnaState state{};
    std::vector<DnaFriend> friends;
    RECORD(DnaFriends, state, DEFAULTED(friends))
};

// `because` uses the same DnaReason as DnaFit, so a change to that type affects both.
struct DnaPick {
    std::string slug, title;
    std::optional<std::string> coverUrl, level;
    std::optional<std::uint32_t> percentile;
    std::vector<DnaReason> because;
    std::optional<std::string> shelf;
    bool hiddenGem = false;
    RECORD(DnaPick, slug, title, DEFAULTED(coverUrl), DEFAULTED(level), DEFAULTED(percentile),
           DEFAULTED(because), DEFAULTED(shelf), DEFAULTED(hiddenGem))
};

// Both lists may be absent and are then empty, but one `state` covers the two of them.
struct DnaPicks {
    DnaState state{};
    std::vector<DnaPick> fromLibrary, discover;
    RECORD(DnaPicks, state, DEFAULTED(fromLibrary), DEFAULTED(discover))
};

}
