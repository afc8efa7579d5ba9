// Commands about the games of this PC.
#include <algorithm>
#include <atomic>
#include <cmath>

#include "base/argument.h"
#include "base/text.h"
#include "base/time.h"
#include "core/app_state.h"
#include "library/commands.h"
#include "library/game_names.h"
#include "library/launchers/steam.h"
#include "library/library.h"
#include "library/play/programs.h"
#include "platform/pc_files.h"
#include "platform/program_file.h"
#include "store/store.h"

namespace pexlo {

namespace {

// Keys sent to game_forget and game_set_earlier_hours are measured against this before the library
// or the store sees them.
constexpr std::size_t longest_key = 160;

// Takes the game by value so that its strings can be moved out. Minutes that Steam counted stay
// apart from the game's own minutes, because minutes_played combines the two differently.
LibraryGame library_game(LocalGame game, const std::map<std::string, SteamPlay>& steam)
{
    std::optional<std::int64_t> steam_minutes;
    auto last_played_at = game.last_played_at;
    if (game.source == GameSource::Steam)
        if (auto played = steam.find(game.external_id); played != steam.end()) {
            steam_minutes = played->second.minutes;
            last_played_at = std::max(last_played_at, played->second.last_played); // none is the earliest
        }
    // The external id is moved away here, so the lookup in the Steam map has to come before this.
    return {.key = std::move(game.key),
            .source = game.source,
            .externalId = std::move(game.external_id),
            .name = std::move(game.name),
            .installed = game.installed,
            .minutes = game.minutes,
            .lastPlayedAt =
                last_played_at ? std::optional(unix_to_rfc3339_utc(*last_played_at)) : std::nullopt,
            .pexlo = std::move(game.card),
            .lookedUp = game.looked_at.has_value(),
            .foundOutside = game.found_outside,
            .steamMinutes = steam_minutes,
            .artUrl = std::move(game.art_url),
            .earlierMinutes = game.earlier_minutes};
}

// A list of LibraryGame, written while it is read: with thousands of games, fresh memory for lists of them
// costs more than all the rest.
struct WrittenLibrary {
    using WrittenFrom = std::vector<LibraryGame>;
    // A complete JSON array, brackets included.
    std::string text;
};

// The text is JSON already and goes out as it is. Only an error still has to be turned into JSON.
Answer answer_with(Result<WrittenLibrary>&& library)
{
    if (!library)
        return std::unexpected(to_json(library.error().text()));
    return std::move(library->text);
}

Result<WrittenLibrary> library_local(Core& core)
{
    // Read once, before the visit, and shared by all games in the list.
    auto steam = read_steam_local_config(core.system);
    // Room for as much as last time, and a little: a text that grows goes through four times its size.
    static std::atomic<std::size_t> last_size = 0;
    std::string text = "[";
    // After a text of 1,600,000 bytes this reserves 1,700,000; the first call reserves nothing.
    // The size is only a hint shared between calls, so an outdated value costs at most some memory
    // or a reallocation.
    text.reserve(last_size + last_size / 16);
    // If the visit fails, TRY leaves the function here: the half-written array is dropped, the
    // remembered size stays and no signal goes out.
    TRY(core.store->visit_library([&](LocalGame&& game) {
        // More than the opening bracket means that a game precedes this one. An empty library
        // therefore becomes "[]".
        if (text.size() > 1)
            text += ',';
        text += to_json(library_game(std::move(game), steam));
    }));
    text += ']';
    last_size = text.size();
    core.library->games_added.emit();
    return WrittenLibrary{std::move(text)};
}

Result<> game_forget(Core& core, std::string key)
{
    TRY(check_arg_length(key, longest_key));
    return core.library->forget_game(key);
}

Result<> game_set_earlier_hours(Core& core, std::string key, double hours)
{
    TRY(check_arg_length(key, longest_key));
    // Written as a negation so that NaN, for which both comparisons are false, is rejected too. It
    // must come before the rounding, as llround has no defined result for NaN or huge values.
    if (!(hours >= 0 && hours <= 10'000))
        return rejected(400);
    // Hours become whole minutes: 1.51 hours is 90.6 and is stored as 91.
    TRY(core.store->set_earlier_minutes(key, std::llround(hours * 60)));
    core.emit(events::library_changed);
    return {};
}

void library_rescan(Core& core)
{
    core.library->rescan();
}

// The name as it is kept: single spaces between its words, at most 60 characters.
std::string clean_name(std::string_view name)
{
    std::string clean;
    for (auto word : words(name))
        clean.append(clean.empty() ? "" : " ").append(word);
    // Cut after joining, so the spaces between the words count towards the 60.
    return std::string(first_chars(clean, 60));
}

// Path, name and id are all checked before anything is added, so a refusal at those steps leaves
// the library as it was.
Result<> game_add_manual(Core& core, std::string path, std::string name)
{
    if (!is_file(*core.system.drives, path) || !core.system.program_file->is_program(path))
        return said("That is not a program on this PC.");
    ScannedGame game;
    game.source = GameSource::Manual;
    game.name = clean_name(name);
    if (game.name.empty())
        return said("Give the game a name.");
    // The id comes from the name and not from the path, so two programs given the same name get
    // the same id.
    game.external_id = slugify(game.name);
    if (game.external_id.empty())
        return said("Give the game a name with letters or digits in it.");
    game.install_dir = parent_folder(path);
    game.exe_names = {to_lower(file_name(path))};

    // An error from the library leaves through TRY, while a plain false means the user ruled this
    // game out earlier. The rescan and both signals follow only a successful addition.
    if (!TRY(core.library->add_outside_game(game)))
        return said("You said that one is not a game. Take it off that list first.");
    core.library->rescan();
    core.library->games_added.emit();
    core.emit(events::app_changed);
    return {};
}

std::vector<RunningProgram> programs_running(Core& core)
{
    return running_programs(core.system);
}

Result<ActivityState> activity_state(Core& core)
{
    auto games = TRY(core.store->recent_games(300));
    // One copy serves both the check and the answer, so the two agree even if another game starts
    // meanwhile.
    auto playing = core.app->playing.copy();
    // The first time there is nothing to remember yet, but already something to hide.
    if (playing && !std::ranges::count(games, playing->key, &PlayedGame::key))
        games.insert(games.begin(), {.key = playing->key,
                                     .name = playing->name,
                                     .source = std::string(spelling(playing->source)),
                                     .showPlaying = core.store->show_playing(playing->key)});
    return ActivityState{std::move(playing), std::move(games)};
}

Result<> activity_show(Core& core, std::string key, bool on)
{
    if (!TRY(core.store->set_show_playing(key, on)))
        return said("That game is not on the list.");
    // While a different game is playing, the switch changes nothing about what is shown now, so
    // playing_changed is left out.
    auto playing = core.app->playing.copy();
    // Without one, a game may speak through a bridge, and only its name is known.
    if (!playing || playing->key == key)
        core.app->playing_changed.emit();
    core.emit(events::app_changed);
    return {};
}

}

// Looks through the whole library for the key. A store that can't be read counts as an empty
// library, and like an unknown key it gives 0.
std::int64_t minutes_played(Core& core, std::string_view key)
{
    auto games = core.store->library_games().value_or(std::vector<LocalGame>());
    auto found = std::ranges::find(games, key, &LocalGame::key);
    if (found == games.end())
        return 0;
    auto game = library_game(std::move(*found), read_steam_local_config(core.system));
    // Steam's count and our own may cover the same hours, so the larger one is taken: 600 and 90
    // give 600. Without Steam, the earlier minutes are added: 90 and 120 give 210.
    return game.steamMinutes ? std::max(*game.steamMinutes, game.minutes)
                             : game.minutes + game.earlierMinutes;
}

void add_local_commands(Commands& commands)
{
    commands.add("library_local", library_local);
    commands.add("game_forget", game_forget);
    commands.add("game_set_earlier_hours", game_set_earlier_hours);
    commands.add("library_rescan", library_rescan);
    commands.add("game_add_manual", game_add_manual);
    commands.add("programs_running", programs_running);
    commands.add("activity_state", activity_state);
    commands.add("activity_show", activity_show);
}

}
