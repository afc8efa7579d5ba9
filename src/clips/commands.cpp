/*
 * Answers the clip commands that the page sends, by their text names. A command usually asks for
 * the clips module first, turns an id into a file or checks its form, and then hands the work to
 * the recorder, encoder, saver, library or editor that hangs on core.clips. Failures travel back
 * through TRY, so a step runs only when the ones before it have passed. Little is kept here
 * between calls: settings, library and copies belong to those objects. add_clip_commands at the
 * end ties the functions to their names.
 */
#include <algorithm>

#include "base/argument.h"
#include "base/random.h"
#include "base/text.h"
#include "clips/clip_folder.h"
#include "clips/clips.h"
#include "clips/library/clip_files.h"
#include "clips/recorder/film.h"
#include "core/app_state.h"
#include "e2e/e2e.h"
#include "files/outgoing.h"
#include "modules/modules.h"
#include "platform/dialogs.h"
#include "platform/opener.h"
#include "platform/screens.h"
#include "platform/whose_sound.h"
#include "store/store.h"

namespace pexlo {

namespace {

// Where require fails, TRY returns that failure at once, so the pointer is read only after the
// module check has passed. The object stays owned by core.clips; callers borrow it for the length
// of a command.
Result<Clips*> installed(Core& core)
{
    TRY(core.modules->require("clips"));
    return core.clips.get();
}

// Goes through installed first, so a command that got a path from here may use core.clips directly
// afterwards, as clips_thumb and clips_delete do.
Result<Path> clip_file(Core& core, const std::string& id)
{
    return TRY(installed(core))->library.find(id);
}

// Turns a failed test into a 400 rejection, so that TRY(check(...)) ends a command before a
// malformed id gets any further.
Result<> check(bool well_formed)
{
    return well_formed ? Result<>() : rejected(400);
}

// The module is asked for before the id is looked at, so a missing module is what gets reported
// even when the id is malformed too.
Result<Editor*> editor_for(Core& core, const std::string& id)
{
    auto* clips = TRY(installed(core));
    TRY(check(is_clip_id(id)));
    return &clips->editor;
}

// The length is counted in bytes. An empty text passes, since all_of holds for nothing, so a
// caller that needs more must ask for it, as clips_remove_folder does with its prefix.
bool is_source_id(std::string_view text, std::size_t most)
{
    return text.size() <= most &&
           std::ranges::all_of(text, [](char c) { return is_ascii_alphanumeric(c) || c == '-'; });
}

// Swaps whatever error the opener gave for one sentence that a person can read.
Result<> shown(const Result<>& opened)
{
    return opened ? opened : said("The file manager could not be opened.");
}

// ---- The recorder ----

Result<RecorderState> clips_recorder_state(Core& core)
{
    auto& clips = *TRY(installed(core));
    // Asked once, so that the error and the fields about the running recorder come from the same
    // answer.
    auto status = clips.recorder.status();
    auto key_errors = clips.triggers.key_errors();
    RecorderState state{.installed = clips.encoder.is_installed(),
                        .installing = clips.encoder.is_installing(),
                        .downloadBytes = clips.encoder.download_bytes(),
                        .error = status.error,
                        .settings = clips.recorder.settings_by_now(),
                        .clipKeyError = key_errors.clip,
                        .shotKeyError = key_errors.screenshot,
                        .discordRunning = discord_root(*core.system.processes).has_value(),
                        .folder = clips.recorder.output_folder().string()};
    // A recorder can be running without having begun: encoder and tracks are filled in then, while
    // recording is still false.
    if (status.running) {
        state.recording = status.running->has_begun;
        state.encoder = clips.encoder.label(status.running->kind);
        state.tracks = status.running->tracks;
    }
    // Without a film the count stays at its default. It is held to 600 seconds, so 725 finished
    // seconds are told as 600.
    if (auto film = clips.recorder.film())
        state.buffered = static_cast<std::uint32_t>(std::min(film->finished(), Seconds(600)).count());
    for (auto kind : clips.encoder.known_usable())
        state.encoders.push_back(clips.encoder.label(kind));
    // The index sent to the page counts from 0 but the name counts from 1: the first monitor is
    // index 0 and "Screen 1". The name must be built before index++ below.
    for (std::uint32_t index = 0; const auto& monitor : core.system.screens->monitors()) {
        auto name = "Screen " + std::to_string(index + 1) + (monitor.primary ? " (main)" : "");
        state.monitors.push_back(
            {index++, name, monitor.area.size.width, monitor.area.size.height, monitor.primary});
    }
    if (auto playing = core.app->playing.copy())
        state.game = playing->name;
    return state;
}

Result<> clips_recorder_settings(Core& core, RecorderSettings settings)
{
    return TRY(installed(core))->recorder.change_settings(std::move(settings));
}

// False means that the dialog was closed without a choice, which is no error; true means that the
// new folder has been accepted.
Result<bool> clips_recorder_folder(Core& core, const WindowPtr&)
{
    auto& recorder = TRY(installed(core))->recorder;
    auto folder = core.system.dialogs->pick_folder("Where to keep clips");
    if (!folder)
        return false;
    // Read only after the dialog has closed, so that settings changed while it stood open are not
    // overwritten with older ones.
    auto settings = recorder.settings();
    settings.folder = folder->string();
    TRY(recorder.change_settings(std::move(settings)));
    return true;
}

Result<> clips_recorder_reveal(Core& core)
{
    auto folder = TRY(installed(core))->recorder.output_folder();
    // The folder may not be there yet, before anything has been recorded, and then there would be
    // nothing to open.
    make_folder(folder);
    return shown(core.system.opener->open_folder(folder));
}

Result<> clips_recorder_install(Core& core)
{
    return TRY(installed(core))->encoder.install();
}

Result<NewClip> clips_clip_now(Core& core)
{
    return TRY(installed(core))->saver.save_clip();
}

Result<NewClip> clips_screenshot_now(Core& core)
{
    return TRY(installed(core))->saver.save_screenshot();
}

std::optional<ClipToast> clip_toast_payload(Core& core)
{
    return core.clips->saver.toast.copy();
}

// ---- The library ----

Result<std::vector<ClipRow>> clips_list(Core& core)
{
    auto& clips = *TRY(installed(core));
    SteamNames names;
    // Maps the ids that Steam gives its games to their names. If the store cannot be read, the map
    // stays empty and the clips are still listed. Moving the texts out is fine, because the vector
    // is a temporary that nobody else sees.
    for (auto& game : core.store->library_games().value_or(std::vector<LocalGame>()))
        if (game.source == GameSource::Steam)
            names.emplace(std::move(game.external_id), std::move(game.name));
    return clips.library.list(clips.recorder.output_folder(), names);
}

Result<std::vector<ClipFolder>> clips_sources(Core& core)
{
    auto& clips = *TRY(installed(core));
    return clips.library.folders(clips.recorder.output_folder());
}

// As with the recorder's folder, false stands for a closed dialog. A folder that the library
// refuses is a failure instead.
Result<bool> clips_add_folder(Core& core, const WindowPtr&)
{
    auto& library = TRY(installed(core))->library;
    auto folder = core.system.dialogs->pick_folder("A folder with clips");
    if (folder)
        TRY(library.add_folder(*folder));
    return folder.has_value();
}

Result<> clips_remove_folder(Core& core, std::string id)
{
    // Only folders whose id has the "custom-" prefix can be removed. The 40 bytes include those 7,
    // which leaves 33 for the rest.
    TRY(check(id.starts_with("custom-") && is_source_id(id, 40)));
    TRY(installed(core))->library.remove_folder(id);
    return {};
}

Result<> clips_set_source(Core& core, std::string id, bool enabled)
{
    // Any source can be switched on or off, so no prefix is asked for here and the id may be
    // longer.
    TRY(check(is_source_id(id, 80)));
    TRY(installed(core))->library.set_source_enabled(id, enabled);
    return {};
}

Result<> clips_favorite(Core& core, std::string id, bool on)
{
    // Only the form of the id is checked; the clip itself is not looked up first.
    TRY(check(is_clip_id(id)));
    TRY(installed(core))->library.set_favorite(id, on);
    return {};
}

Result<std::string> clips_url(Core& core, std::string id)
{
    return TRY(installed(core))->library.address(id);
}

Result<std::string> clips_thumb(Core& core, std::string id, std::optional<std::int32_t> size)
{
    auto file = TRY(clip_file(core, id));
    // Without a size 320 is taken. Others are held between 64 and 640, so 0 becomes 64 and 1000
    // becomes 640.
    return to_data_url("image/jpeg",
                       TRY(core.clips->thumbnails.of(file, std::clamp(size.value_or(320), 64, 640))));
}

Result<> clips_reveal(Core& core, std::string id)
{
    return shown(core.system.opener->show_in_folder(TRY(clip_file(core, id))));
}

Result<> clips_open(Core& core, std::string id)
{
    if (!core.system.opener->open_file(TRY(clip_file(core, id))))
        return said("The system has no program to open that with.");
    return {};
}

Result<> clips_delete(Core& core, std::string id)
{
    // The library forgets the clip only after the move has worked. The other way round, a failed
    // move would leave a file on the disk that the library had already dropped.
    if (auto moved = core.system.opener->move_to_trash(TRY(clip_file(core, id))); !moved)
        return said("The system could not move it to the Recycle Bin (" + moved.error().message() + ").");
    core.clips->library.forget(id);
    return {};
}

Result<ChatMessage> clips_send(Core& core, std::string id, std::string to, std::optional<std::string> note)
{
    // The clip and the recipient's name are checked before the file is read, so a wrong name costs
    // no upload. The upload must come before the message, which refers to the file by uploaded.id.
    auto path = TRY(clip_file(core, id));
    TRY(validate_username(to));
    auto file = TRY(read_outgoing(path, SentAs::Clip));
    auto uploaded = TRY(upload_sealed_chat_file(core, std::move(file.name), std::move(file.content)));
    return seal_and_send_message(
        core, {.to = to, .text = note.value_or(""), .reference = TRY(random_uuid()), .files = {uploaded.id}});
}

// ---- The editor ----

Result<EditorClip> clips_editor_open(Core& core, std::string id)
{
    return TRY(editor_for(core, id))->open(id);
}

Result<ExportResult> clips_export(Core& core, std::string id, ExportRequest request)
{
    // The request is passed on unchecked, because its ranges can only be judged against the probe
    // of the clip, which export_clip makes.
    return TRY(editor_for(core, id))->export_clip(id, std::move(request));
}

Result<PlayableResult> clips_make_playable(Core& core, std::string id)
{
    return TRY(editor_for(core, id))->make_playable(id);
}

}

// The functions above have no linkage outside this file, so a command that is not added here
// cannot be called. The texts are what the page asks for, and changing one breaks its callers even
// though everything still compiles.
void add_clip_commands(Commands& commands)
{
    commands.add("clip_toast_payload", clip_toast_payload);
    commands.add("clips_add_folder", clips_add_folder);
    commands.add("clips_clip_now", clips_clip_now);
    commands.add("clips_delete", clips_delete);
    commands.add("clips_editor_open", clips_editor_open);
    commands.add("clips_export", clips_export);
    commands.add("clips_favorite", clips_favorite);
    commands.add("clips_list", clips_list);
    commands.add("clips_make_playable", clips_make_playable);
    commands.add("clips_open", clips_open);
    commands.add("clips_recorder_folder", clips_recorder_folder);
    commands.add("clips_recorder_install", clips_recorder_install);
    commands.add("clips_recorder_reveal", clips_recorder_reveal);
    commands.add("clips_recorder_settings", clips_recorder_settings);
    commands.add("clips_recorder_state", clips_recorder_state);
    commands.add("clips_remove_folder", clips_remove_folder);
    commands.add("clips_reveal", clips_reveal);
    commands.add("clips_screenshot_now", clips_screenshot_now);
    commands.add("clips_send", clips_send);
    commands.add("clips_set_source", clips_set_source);
    commands.add("clips_sources", clips_sources);
    commands.add("clips_thumb", clips_thumb);
    commands.add("clips_url", clips_url);
}

}
