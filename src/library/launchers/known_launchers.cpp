/*
 * Builds the rows that present the launchers to a new user, one for each entry of a fixed table
 * and in the table's order. A single scan of the installed games and a single read of Steam's play
 * times serve all rows, and each row picks its own games by their source. The function is
 * registered as a command under its own name.
 */
#include "library/launchers/known_launchers.h"

#include "library/launchers/readers.h"
#include "library/launchers/scan.h"
#include "library/launchers/steam.h"

namespace pexlo {

namespace {

struct KnownLauncher {
    std::string_view name;
    // Asked only when the scan found no game of this launcher.
    bool (*is_present)(const Platform&);
    GameSource source;
    std::string_view note;
};

constexpr KnownLauncher known_launchers[] = {
    {"Steam", steam_present, GameSource::Steam,
     "Steam keeps the hours it shows in its library on this PC, so Pexlo shows them as they are."},
    {"Epic Games", epic_present, GameSource::Epic,
     "Epic keeps played time and the games you do not have installed in its own cloud, where nothing on this "
     "PC can "
     "read them. Pexlo counts from now; Settings can read them from your Epic account once, if you ask it "
     "to."},
    {"GOG Galaxy", gog_present, GameSource::Gog, "Played time is counted from now."},
    {"Ubisoft Connect", ubisoft_present, GameSource::Ubisoft, "Played time is counted from now."},
    {"EA app", ea_present, GameSource::Ea,
     "Best effort: EA publishes no list, so a game may be missed. Played time is counted from now."},
    {"Riot Games", riot_present, GameSource::Riot,
     "VALORANT, League of Legends, Legends of Runeterra and 2XKO. Played time is counted from now."},
    {"Battle.net", battlenet_present, GameSource::BattleNet,
     "Blizzard and Activision games that registered themselves with the system. Played time is counted "
     "from now."},
    {"Xbox", xbox_present, GameSource::Xbox,
     "Games installed to a drive; the ones the system keeps locked away cannot be read."},
};

}

std::vector<LauncherScan> onboarding_scan(Core& core)
{
    auto games = scan_installed_games(core.system);
    auto steam = read_steam_local_config(core.system);
    std::vector<LauncherScan> rows;
    for (const auto& launcher : known_launchers) {
        LauncherScan row;
        row.id = spelling(launcher.source);
        row.name = launcher.name;
        row.note = launcher.note;
        std::int64_t minutes = 0;
        for (const auto& game : games) {
            if (game.source != launcher.source)
                continue;
            row.ids.push_back(game.external_id);
            // The lookup goes by id alone, so a game of another launcher with the same id adds to
            // the sum too. That does no harm, as only Steam's row takes the sum over.
            if (auto played = steam.find(game.external_id); played != steam.end())
                minutes += played->second.minutes;
        }
        row.games = static_cast<std::int64_t>(row.ids.size());
        // A launcher without a single game still counts as found when it has left its traces.
        row.found = row.games > 0 || launcher.is_present(core.system);
        if (launcher.source == GameSource::Steam)
            row.minutes = minutes;
        rows.push_back(std::move(row));
    }
    return rows;
}

void add_launcher_commands(Commands& commands)
{
    commands.add("onboarding_scan", onboarding_scan);
}

}
