/*
 * Starts saves without the page: by global keys, and when a new video turns up in a watched
 * folder. The keys are taken anew when the settings, the add-on or the sign-in change, and given
 * up for good at the program's end. taking_keys_ guards the keys, their errors and ended_, as
 * these calls can come from different sides.
 */
#include "clips/recorder/triggers.h"

#include <algorithm>

#include "api/client.h"
#include "base/folder.h"
#include "clips/library/clip_files.h"
#include "modules/modules.h"
#include "platform/folders.h"
#include "platform/global_keys.h"

namespace pexlo {

namespace {

// 0 when there is none.
std::int64_t newest_video_time(const Path& folder, int depth)
{
    std::int64_t newest = 0;
    for (const auto& entry : folder_entries(folder)) {
        if (entry.kind == FolderEntry::Kind::Folder && depth > 0)
            newest = std::max(newest, newest_video_time(folder / entry.name, depth - 1));
        else if (entry.kind == FolderEntry::Kind::File && is_video_file(entry.name))
            newest = std::max(newest, entry.modified);
    }
    return newest;
}

}

Triggers::Triggers(Core& core, Recorder& recorder, Saver& saver)
    : core_(core), recorder_(recorder), saver_(saver)
{
    recorder.settings_changed.listen([this] { take_keys(); });
    // Without the add-on or an account there would be no page to give the keys up on.
    core.modules->changed.listen([this](std::string_view id) {
        if (id == "clips")
            take_keys();
    });
    recorder.passed.listen([this] {
        follow_account();
        follow_medal();
    });
    // ended_ is set under the same lock, so a later take_keys() cannot take the keys again.
    core.ending.listen([this] {
        std::scoped_lock lock(taking_keys_);
        ended_ = true;
        keys_.clear();
    });
}

Triggers::KeyErrors Triggers::key_errors()
{
    // Tries again, since another program may have let go of a key by now; success clears its
    // error.
    std::scoped_lock lock(taking_keys_);
    // Only those that are missing: the page asks often, and the other one must not go for a moment.
    if (key_errors_.clip && !ended_)
        key_errors_.clip = take_key(recorder_.settings().clipKey, &Saver::save_clip);
    if (key_errors_.screenshot && !ended_)
        key_errors_.screenshot = take_key(recorder_.settings().shotKey, &Saver::save_screenshot);
    return key_errors_;
}

void Triggers::take_keys()
{
    std::scoped_lock lock(taking_keys_);
    // The old keys go first, or an unchanged combination would still be held by ourselves when it
    // is asked for.
    keys_.clear();
    auto settings = recorder_.settings();
    key_errors_ = {};
    if (settings.enabled && !ended_ && core_.api->has_token() && core_.modules->is_installed("clips"))
        key_errors_ = {take_key(settings.clipKey, &Saver::save_clip),
                       take_key(settings.shotKey, &Saver::save_screenshot)};
}

std::optional<std::string> Triggers::take_key(std::string_view text, Result<NewClip> (Saver::*save)())
{
    // A key that is empty or cannot be read is simply not taken, and that is no error to show.
    auto combo = parse_key_combo(text, Modifiers::Required);
    if (!combo)
        return std::nullopt;
    // The press only hands the work to core_.run(), as saving waits for ffmpeg. The key stays
    // taken for as long as keys_ holds it.
    auto taken =
        core_.system.keys->take(*combo, [this, save] { core_.run([this, save] { (saver_.*save)(); }); });
    if (!taken)
        return taken.error().message();
    keys_.push_back(*std::move(taken));
    return std::nullopt;
}

void Triggers::follow_account()
{
    bool signed_in = core_.api->has_token();
    // Acts only on a change, for take_keys() lets go of both keys for a moment.
    if (std::exchange(signed_in_, signed_in) != signed_in)
        take_keys();
}

void Triggers::follow_medal()
{
    // Forgotten while nothing records, so that videos made in the meantime do not set off a clip
    // later.
    if (!recorder_.settings().medal || !recorder_.status().running)
        return newest_of_medal_.reset();
    if (core_.clock->uptime() < next_look_at_medal_)
        return;
    next_look_at_medal_ = core_.clock->uptime() + Seconds(4);
    auto newest = newest_video_time(core_.system.folders->videos() / "Medal" / "Clips", 2);
    // The first look only notes the newest time. After that, several new videos between two looks
    // make one clip.
    if (newest_of_medal_ && newest > *newest_of_medal_)
        core_.run([this] { saver_.save_clip(); });
    // Never goes back: if the newest, at 500, is deleted and 300 is left, the mark stays at 500
    // and the old video does not count as new.
    newest_of_medal_ = std::max(newest, newest_of_medal_.value_or(0));
}

}
