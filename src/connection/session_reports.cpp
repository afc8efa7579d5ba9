#include "connection/session_reports.h"

#include <algorithm>
#include <limits>

#include "api/client.h"
#include "base/log.h"
#include "base/thread_name.h"
#include "base/time.h"
#include "connection/connection.h"
#include "connection/kept_time.h"
#include "connection/library_sync.h"
#include "core/app_state.h"
#include "library/library.h"
#include "store/store.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr int batch = 100;
constexpr Milliseconds at_start = Seconds(5), usual = Seconds(120), signed_out = Seconds(30);
constexpr Milliseconds shortest_retry = Seconds(30), longest_retry = Seconds(900);
// To a service that refuses one play after the other.
constexpr Milliseconds longest_farewell = Seconds(5);
constexpr int most_refused = 3;
// In seconds, between the clock of a web front, whose answer tells the time, and the service's own.
constexpr std::int64_t most_apart = 60;

// As if it had ended at `latest`, when it did later.
SessionReport report_of(const PendingSession& session, std::int64_t latest)
{
    auto ahead = std::max<std::int64_t>(session.ended_at - latest, 0);
    return {.activeMinutes = session.active_minutes,
            .clientRef = session.client_ref,
            .displayName = session.name,
            .endedAt = unix_to_rfc3339_utc(session.ended_at - ahead),
            .externalId = session.external_id,
            .source = std::string(spelling(session.source)),
            .startedAt = unix_to_rfc3339_utc(session.started_at - ahead)};
}

}

SessionReports::SessionReports(Core& core) : core_(core)
{
    core.library->session_recorded.listen([this] { send_soon(); });
}

void SessionReports::begin()
{
    core_.run([this] { run(); });
}

void SessionReports::send_soon()
{
    core_.clock->ring(soon_);
}

void SessionReports::send_last()
{
    core_.library->record_played();
    auto end = core_.clock->uptime() + longest_farewell;
    // What has not arrived by then is deleted with the account.
    while (send_all(end) == Sent::Offline && core_.clock->uptime() < end && core_.clock->wait(Seconds(1)))
        ;
}

void SessionReports::run()
{
    name_thread("pexlo-sessions");
    auto wait = at_start;
    for (Clock::Woke woke; (woke = core_.clock->wait(wait, soon_)) != Clock::Woke::Stopping;) {
        if (woke == Clock::Woke::Bell)
            wait = Milliseconds(0); // the service may be back, and busy at first
        if (!core_.api->has_token()) {
            wait = signed_out;
            continue;
        }
        auto sent = send_all();
        wait = sent == Sent::Offline ? std::clamp(wait * 2, shortest_retry, longest_retry) : usual;
        if (sent == Sent::All)
            ask_for_rating();
    }
}

SessionReports::Sent SessionReports::send_all(Milliseconds end)
{
    constexpr auto any_time = std::numeric_limits<std::int64_t>::max();
    auto latest = any_time;
    for (int most = batch, refused = 0;;) {
        auto account = core_.library->account();
        auto sessions = core_.store->pending_sessions(most);
        if (!sessions || sessions->empty()) {
            note(true);
            return Sent::All;
        }
        SessionUpload upload{.appVersion = core_.version};
        std::vector<std::int64_t> ids;
        for (const auto& session : *sessions) {
            upload.sessions.push_back(report_of(session, latest));
            ids.push_back(session.id);
        }
        auto sent = core_.api->send(
            {.unauthorized = Unauthorized::SignsOut, .method = "POST", .path = "/sessions", .body = upload});
        if (!sent && sent.error().kind() == Error::Kind::Unpaired)
            return Sent::SignedOut;
        // Another status is not about these sessions: a web front gives it while the service is away.
        constexpr int refusals[] = {400, 409, 413, 422};
        if (!sent && !std::ranges::count(refusals, sent.error().status())) {
            note(false);
            return Sent::Offline;
        }
        // The PC's clock may be ahead of the service's, which takes no play from its future.
        auto heard_at = core_.api->answered_at();
        auto surely_past = heard_at - most_apart;
        bool is_ahead = std::ranges::any_of(
            *sessions, [&](const PendingSession& session) { return session.ended_at > surely_past; });
        if (!sent && latest == any_time && heard_at != 0 && is_ahead) {
            latest = surely_past;
            continue;
        }
        // One of them may be at fault: the others are to arrive.
        if (!sent && ids.size() > 1) {
            most = static_cast<int>(ids.size()) / 2;
            continue;
        }
        if (!sent && ++refused > most_refused && core_.clock->uptime() > end)
            return Sent::Offline;
        most = std::min(most * 2, batch);
        // What the service refuses now it would refuse for ever: this session counts as sent, too.
        if (!sent)
            log_warning("The service refused a play session: {}", sent.error().text());
        auto mark = [&] { return core_.store->mark_sessions_uploaded(ids); };
        if (!core_.library->write_for(account, mark))
            return Sent::Offline; // Else they would go out again at once, without end.
        auto now = core_.clock->unix_seconds();
        keep_time(*core_.store, "last_ok_at", now);
        // By the service's clock, too: people set the PC's ahead, to shorten waits in games, and that would
        // empty the history.
        (void)core_.store->prune_uploaded_sessions(std::min(now, core_.api->answered_at()));
        core_.app->sync.lock()->lastOkAt = unix_to_rfc3339_utc(now);
        core_.library->refresh_pending_uploads();
        note(true);
        core_.emit(events::library_changed);
    }
}

// For the page: whether sessions reach the service.
void SessionReports::note(bool reachable)
{
    if (std::exchange(core_.app->sync.lock()->offline, !reachable) == reachable)
        core_.emit(events::app_changed);
}

void SessionReports::ask_for_rating()
{
    // In the middle of a game nobody wants to be asked, nor while the next one opens its window.
    auto in_a_game = [this] { return core_.app->playing.copy() || core_.library->in_a_game(); };
    if (!core_.app->settings.copy().ratePrompts || !core_.windows->may_ask_for_rating() || in_a_game())
        return;
    auto games = core_.store->library_games().value_or(std::vector<LocalGame>());
    // One that still runs was only interrupted, as by a sleep of the PC.
    std::erase_if(games, [&](const LocalGame& game) {
        return game.prompt_state != "pending" || !core_.library->running_processes(game.key).empty();
    });
    for (const auto& game : games) {
        auto answer = look_up_game(core_, game);
        if (!answer || in_a_game())
            return; // The game waits for the next time.
        auto card = *std::move(answer);
        bool open = card && !card->yourRating &&
                    (!card->status || card->status == LibraryStatus::WantToPlay ||
                     card->status == LibraryStatus::InLibrary);
        (void)core_.store->set_prompt_state(game.key, open ? "shown" : "skipped");
        if (!open)
            continue;
        card->status.reset();
        core_.windows->ask_for_rating(
            {.key = game.key, .game = std::move(card), .name = game.name, .minutes = game.minutes});
        return;
    }
}

}
