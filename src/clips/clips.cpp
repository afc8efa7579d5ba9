/*
 * Builds the parts of the clips feature, connects them to the rest of the program and serves clips
 * to pages. make_clips creates the shared Clips and attaches listeners to the connection and the
 * recorder; begin_clips then sets the triggers and the recorder going. serve_clip finds a clip by
 * its id and returns a reader that fetches pieces of the file on demand.
 */
#include "clips/clips.h"

#include <algorithm>
#include <fstream>

#include "base/folder.h"
#include "base/text.h"
#include "calls/calls.h"
#include "clips/library/clip_files.h"
#include "connection/connection.h"
#include "connection/people.h"
#include "core/app_state.h"
#include "modules/modules.h"
#include "records/people.h"

namespace pexlo {

namespace {

void record_played_with_friends(Core& core, const FriendsActivity& activity)
{
    auto comparable = [](std::string_view title) { return to_lower(keep_alphanumeric(title)); };
    auto game = comparable(core.app->playing.copy().value_or(NowPlaying{}).name);
    // Without a name to compare, friends whose titles are empty too would count as playing the
    // same game.
    if (game.empty())
        return;
    std::vector<Mate> people;
    for (const auto& playing : activity.now)
        if (comparable(playing.game.title) == game)
            people.push_back({.username = playing.username,
                              .displayName = playing.displayName,
                              .avatarUrl = playing.avatarUrl});
    // The partner of a call counts whatever they play, but is not listed twice. If nothing is
    // known of them, the username serves as the display name.
    if (auto partner = core.calls->talking_to();
        partner && std::ranges::find(people, *partner, &Mate::username) == people.end()) {
        auto known = core.connection->people->known(*partner).value_or(
            ChatPerson{.username = *partner, .displayName = *partner});
        people.push_back(
            {.username = known.username, .displayName = known.displayName, .avatarUrl = known.avatarUrl});
    }
    core.clips->library.played_with.record(core.clock->unix_millis(), people);
}

}

// The members are built in the order the class declares them, so the encoder, recorder and saver
// exist before the parts that are given references to them.
Clips::Clips(Core& core, const Path& folder)
    : encoder(core, folder / "recorder")
    , recorder(core, encoder, folder / "recorder")
    , saver(core, encoder, recorder)
    , moments(core, recorder, saver)
    , triggers(core, recorder, saver)
    , library(core.system, folder)
    , thumbnails(encoder, folder / "thumbs")
    , editor(core, encoder, recorder, library, folder / "recorder")
{
    core.ending.listen([this] {
        // The saver works with the encoder, so it finishes before the encoder's runs are ended.
        saver.finish();
        encoder.end_runs();
    });
}

void make_clips(Core& core)
{
    // Must be set before the listeners are attached, as they reach through core.clips.
    core.clips = std::make_shared<Clips>(core, core.module_data_folder("clips"));
    core.connection->friends_seen.listen(
        [&core](const auto& activity) { record_played_with_friends(core, activity); });
    core.clips->recorder.passed.listen(
        [&core] { core.connection->recorder_running = core.clips->recorder.is_recording(); });
}

void begin_clips(Core& core)
{
    core.clips->triggers.begin();
    core.clips->recorder.begin();
}

std::optional<SchemeContent> serve_clip(Core& core, const SchemeRequest& request)
{
    // "/abc" gives "abc". For a path of slashes alone the search finds nothing, and the minimum
    // turns that into an empty id where substr would otherwise throw.
    auto id = request.path.substr(std::min(request.path.find_first_not_of('/'), request.path.size()));
    auto clip = core.clips->library.find(id);
    auto entry = clip ? entry_at(*clip) : std::nullopt;
    if (!core.modules->is_installed("clips") || !entry)
        return std::nullopt;
    // The stream is shared by all copies of the reader. Its lock covers seeking and reading
    // together, so that two reads cannot move each other's position.
    auto file = std::make_shared<Guarded<std::ifstream>>(std::ifstream(*clip, std::ios::binary));
    if (!file->lock()->is_open())
        return std::nullopt;
    auto read = [file](std::uint64_t position, std::size_t size) {
        std::string bytes(size, '\0');
        auto stream = file->lock();
        // A read that met the end leaves the stream in a failed state, in which the next read
        // would get nothing.
        stream->clear();
        stream->seekg(static_cast<std::streamoff>(position)).read(bytes.data(), std::ssize(bytes));
        // With 40 bytes left, a request for 100 returns 40.
        bytes.resize(static_cast<std::size_t>(stream->gcount()));
        return bytes;
    };
    return SchemeContent{
        .type = std::string(clip_content_type(entry->name)), .length = entry->size, .read = read};
}

}
