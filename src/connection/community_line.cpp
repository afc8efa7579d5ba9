/*
 * Keeps one thread asking the service for community events and hands them to the page and to the
 * notes. Each turn makes at most one request and returns how long to wait before the next. The
 * cursor is the place in the stream: without it the page is told to read everything anew.
 */
#include "connection/community_line.h"

#include "api/lists.h"
#include "base/thread_name.h"
#include "connection/message_notes.h"
#include "modules/modules.h"
#include "windows/windows.h"

namespace pexlo {

CommunityLine::CommunityLine(Core& core) : core_(core)
{
    // Only leaves a mark: the cursor is reset in turn(), on the line's own thread.
    core.signed_out.listen([this] { account_left_ = true; });
    core.modules->changed.listen([this](std::string_view id) {
        if (id == "community")
            core_.clock->ring(installed_);
    });
}

void CommunityLine::begin()
{
    core_.run([this] {
        name_thread("pexlo-community");
        while (core_.clock->wait(turn(), installed_) != Clock::Woke::Stopping)
            ;
    });
}

Milliseconds CommunityLine::turn()
{
    bool installed = core_.modules->is_installed("community"), idle = !installed || !core_.api->has_token();
    if (account_left_.exchange(false) || idle || pause_.is_stuck())
        cursor_.reset();
    // A sign-in does not ring this bell, so an installed module has to look again by itself.
    if (idle)
        return installed ? while_idle : Hours(1); // Installing rings the bell.
    auto wait = poll();
    // An account that left during the poll is dealt with at once, whatever pause the poll asked
    // for.
    return account_left_ ? Milliseconds(0) : wait;
}

Milliseconds CommunityLine::poll()
{
    // Without a cursor the service is asked not to wait, so the first place comes at once.
    auto wait = cursor_ ? longest_poll : Seconds(0);
    Request request{.unauthorized = Unauthorized::SignsOut,
                    .path = "/app/community/poll",
                    .query = {{"wait", std::to_string(wait.count())},
                              {"voice", core_.windows->main_kept_alive() ? "1" : "0"}},
                    .time_out = wait + beyond_poll};
    if (cursor_)
        request.query.emplace_back("after", std::to_string(*cursor_));
    auto started = core_.clock->uptime();
    auto news = fetch_readable<CommunityPoll>(*core_.api, std::move(request));
    // The cursor stays, so the next poll goes on from the same place unless the line is stuck.
    if (!news)
        return pause_.after(news.error());
    pause_.answered();

    // Without a place in the stream nobody knows what was missed: the page reads everything anew.
    if (!std::exchange(cursor_, news->cursor) || news->reset) {
        tell_page({}, true);
        return Milliseconds(0);
    }
    if (news->events.empty())
        return pause_after_nothing(core_.clock->uptime() - started);
    tell_page(news->events, false);
    note_community_events(core_, news->events);
    return Milliseconds(0);
}

void CommunityLine::tell_page(const std::vector<json>& events, bool reset)
{
    core_.windows->tell_main(events::community_events, CommunityNews{.events = events, .reset = reset});
}

}
