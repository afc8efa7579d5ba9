// The program's overall state, as the page sees it.
#pragma once

#include "base/event.h"

namespace pexlo {

// Kept in the store, and shown by the settings pages.
struct Settings {
    // These initial values hold for Settings made from nothing: all are on but onboarded,
    // phoneRemote and discordPresence.
    bool launchAtStartup = true;
    bool closeToTray = true;
    bool friendToasts = true;
    bool messageToasts = true;
    bool ratePrompts = true;
    bool sharePresence = true;
    bool detectOtherGames = true;
    bool onboarded = false;
    bool phoneRemote = false;
    bool discordPresence = false;
    bool vaultFill = true;
    // A macro sees only the names it is given, so a new field has to be listed here as well as
    // declared.
    RECORD(Settings, launchAtStartup, closeToTray, friendToasts, DEFAULTED(messageToasts), ratePrompts,
           sharePresence, DEFAULTED(detectOtherGames), DEFAULTED(onboarded), DEFAULTED(phoneRemote),
           DEFAULTED(discordPresence), DEFAULTED(vaultFill))
};

struct Profile {
    std::string username, displayName;
    std::optional<std::string> avatarUrl;
    std::int64_t rated = 0, library = 0, followers = 0;
    RECORD(Profile, username, displayName, avatarUrl, rated, library, followers)
};

enum class GameSource { Steam, Epic, Gog, Ubisoft, Ea, Riot, BattleNet, Xbox, Manual };
// The texts stand in the order of the enumerators, so a new source goes to the same place in both
// lists.
SPELLINGS(GameSource, "STEAM", "EPIC", "GOG", "UBISOFT", "EA", "RIOT", "BATTLENET", "XBOX", "MANUAL")

struct NowPlaying {
    std::string key, name;
    // Empty braces give the value 0, which is Steam, so a source left unset looks like a Steam
    // game.
    GameSource source{};
    std::string startedAt;
    std::optional<std::string> icon;
    RECORD(NowPlaying, key, name, source, startedAt, icon)
};

struct SyncStatus {
    // A fresh SyncStatus reads as online with nothing pending; the empty lastOkAt shows that no
    // success is noted.
    std::int64_t pending = 0; // play sessions that the service has not heard of
    std::optional<std::string> lastOkAt;
    bool offline = false;
    RECORD(SyncStatus, pending, lastOkAt, offline)
};

enum class UpdatePhase { Idle, Checking, Downloading, Ready, Error };
// In the order of the enumerators, like the spellings of GameSource.
SPELLINGS(UpdatePhase, "idle", "checking", "downloading", "ready", "error")

struct UpdateState {
    UpdatePhase state = UpdatePhase::Idle;
    std::optional<std::string> version;
    std::optional<double> progress; // percent
    std::optional<std::string> checkedAt, message;
    RECORD(UpdateState, state, version, progress, checkedAt, message)
};

struct EpicState {
    // Lets an import that found 0 games be told from no import at all.
    std::optional<std::string> importedAt;
    std::uint64_t games = 0;
    RECORD(EpicState, importedAt, games)
};

struct AppStateRecord {
    std::string version;
    // Nothing in the type ties this to profile, so code that needs the profile must check the
    // optional itself.
    bool paired = false;
    std::optional<std::string> history; // another one after each sign-out: what pages keep goes with it
    std::optional<Profile> profile;
    Settings settings;
    std::optional<NowPlaying> playing;
    SyncStatus sync;
    UpdateState update;
    EpicState epic;
    bool canImportEpic = false;
    // The name is given apart because it differs from that of the C++ type.
    RECORD_CITED(AppStateRecord, "AppState", version, paired, history, profile, settings, playing, sync,
                 update, epic, canImportEpic)
};

namespace events {
// Event<> names no payload type, so whoever hears of the change has to get the new state
// elsewhere.
inline constexpr Event<> app_changed{"app:changed"};
inline constexpr Event<> update_changed{"update:changed"};
inline constexpr Event<> open_game{"open:game"};
inline constexpr Event<bool> module_seen{"module:seen"}; // whether anybody can see the window
}

}
