#include "library/tracker_loop.h"

#include <utility>

#include "base/log.h"
#include "base/thread_name.h"
#include "core/app_state.h"
#include "library/launchers/epic_catalog.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr Milliseconds pause_while_playing = Seconds(2), pause = Seconds(3);
constexpr Milliseconds between_checkpoints = Minutes(1), between_scans = Minutes(10),
                       between_tries = Minutes(1);

// A game that ran when Pexlo ended, and not longer ago than this, may still be running.
constexpr std::int64_t recent = 240; // seconds
constexpr std::int64_t shortest_recovered = 60;

SessionStarts starts_of(const std::vector<OpenSession>& sessions)
{
    SessionStarts starts;
    for (const auto& session : sessions)
        starts.emplace(session.game->key(), session.started_at);
    return starts;
}

}

void TrackerLoop::run()
{
    name_thread("pexlo-tracker");
    start();
    while (core_.clock->wait(anything_runs_ ? pause_while_playing : pause))
        pass();
    record_again();
    // The next start goes on with these.
    auto running = library_.tracker_.lock()->open_sessions(); // the lock ends with this line
    save_checkpoint(running);
}

void TrackerLoop::start()
{
    library_.tracker_.lock()->set_detect_outside(core_.app->settings.lock()->detectOtherGames);
    library_.scan_launchers();
    fill_epic_art();
    recover_sessions();
    tell_of_sessions();
    saved_at_ = scanned_at_ = core_.clock->uptime();
}

// The Epic launcher's cache knows pictures of games that were only ever owned.
void TrackerLoop::fill_epic_art()
{
    using Pairs = std::vector<std::pair<std::string, std::string>>;
    auto games = core_.store->epic_games_without_art().value_or(Pairs());
    if (games.empty())
        return;
    auto cache = read_epic_catcache(core_.system);
    if (!cache)
        return;
    auto items = epic_catalog_app_ids(*cache).by_app;
    Pairs urls;
    for (const auto& [key, app] : games)
        if (auto item = items.find(app); item != items.end() && item->second.art_url)
            urls.emplace_back(key, *item->second.art_url);
    if (!urls.empty())
        (void)core_.store->set_art_urls(urls);
}

// What the last run of Pexlo left open goes on, or is over and kept.
void TrackerLoop::recover_sessions()
{
    auto now = core_.clock->unix_seconds();
    for (const auto& left : core_.store->open_sessions().value_or(std::vector<OpenSession>())) {
        auto age = now - left.last_seen_at;
        if (age >= 0 && age <= recent &&
            library_.tracker_.lock()->restore_session(left.game->key(), left.started_at, left.last_seen_at,
                                                      left.active_secs))
            continue;
        if (left.active_secs > 0 && left.last_seen_at - left.started_at >= shortest_recovered)
            record({left.game, left.started_at, left.last_seen_at, left.active_secs});
    }
    auto running = library_.tracker_.lock()->open_sessions(); // the lock ends with this line
    save_checkpoint(running);
}

void TrackerLoop::pass()
{
    std::vector<TrackerEvent> events;
    std::vector<ProcessId> processes;
    std::vector<OpenSession> running;
    // Taken before the look: what ends in it is this account's.
    if (auto account = library_.account(); std::exchange(account_, account) != account)
        unrecorded_.clear();
    if (core_.clock->uptime() - failed_at_ >= between_tries)
        record_again();
    {
        auto tracker = library_.tracker_.lock();
        events = tracker->scan(core_.clock->unix_seconds());
        processes = tracker->all_game_pids();
        running = tracker->open_sessions();
    }
    anything_runs_ = !running.empty();
    // First on the disk: whoever hears of it may end Pexlo the next moment.
    for (const auto& event : events)
        if (const auto* ended = std::get_if<GameEnded>(&event); ended && ended->session)
            record(*ended->session);
    save_checkpoint_when_due(running, !events.empty());
    for (const auto& event : events)
        std::visit([&](const auto& what) { tell(what); }, event);
    library_.games_seen.emit(processes);
    rescan_when_due();
}

void TrackerLoop::tell(const GameStarted& started)
{
    library_.show_started(started);
    core_.emit(events::app_changed);
}

void TrackerLoop::tell(const GameEnded& ended)
{
    library_.show_ended(ended.game->key());
    if (ended.session)
        tell_of_sessions();
    core_.emit(events::app_changed);
}

void TrackerLoop::tell(const OutsideGame& found)
{
    // Beside this loop: a slow disk would look like a pause of the PC and end every session.
    core_.run([&library = library_, found, account = account_] { library.add_found_game(found, account); });
}

void TrackerLoop::record(const PlaySession& session)
{
    auto first_play = library_.write_for(account_, [&] { return core_.store->record_session(session); });
    if (first_play == unpaired())
        return;
    if (!first_play) {
        log_warning("A session of {} was not recorded, and will be tried again: {}", session.game->key(),
                    first_play.error().message());
        unrecorded_.push_back(session);
        failed_at_ = core_.clock->uptime();
    } else if (*first_play && core_.app->settings.copy().ratePrompts) {
        (void)core_.store->set_prompt_state(session.game->key(), "pending");
    }
}

void TrackerLoop::record_again()
{
    if (unrecorded_.empty())
        return;
    for (const auto& session : std::exchange(unrecorded_, {}))
        record(session);
    tell_of_sessions();
}

void TrackerLoop::tell_of_sessions()
{
    library_.refresh_pending_uploads();
    core_.emit(events::library_changed);
    library_.session_recorded.emit();
}

void TrackerLoop::save_checkpoint_when_due(const std::vector<OpenSession>& running, bool anything_happened)
{
    // At once when a game began or ended: a session that is over must not come back after a crash.
    bool due = !running.empty() && core_.clock->uptime() - saved_at_ >= between_checkpoints;
    if (due || anything_happened || starts_of(running) != saved_)
        save_checkpoint(running);
}

void TrackerLoop::save_checkpoint(const std::vector<OpenSession>& running)
{
    saved_at_ = core_.clock->uptime();
    auto stored = library_.write_for(account_, [&] { return core_.store->save_open_sessions(running); });
    if (stored)
        saved_ = starts_of(running);
    else if (stored != unpaired())
        log_warning("The running sessions were not stored: {}", stored.error().message());
}

void TrackerLoop::rescan_when_due()
{
    if (core_.clock->uptime() - scanned_at_ < between_scans)
        return;
    scanned_at_ = core_.clock->uptime();
    // Beside this loop: a slow disk would look like a pause of the PC and end every session.
    core_.run([&library = library_] { library.rescan(); });
}

}
