// Clips and screenshots: the recorder, the library and the editor.
#pragma once

#include "base/event.h"

namespace pexlo {

// ---- The recorder ----

enum class RecordWhen { Always, Game };
SPELLINGS(RecordWhen, "always", "game")

enum class RecorderQuality { Low, Standard, High };
SPELLINGS(RecorderQuality, "low", "standard", "high")

enum class EncoderPreference { Auto, Nvenc, Amf, Qsv, Software };
SPELLINGS(EncoderPreference, "auto", "nvenc", "amf", "qsv", "software")

struct RecorderSettings {
    bool enabled = false;
    RecordWhen when = RecordWhen::Always;
    std::uint32_t seconds = 30; // that a clip goes back
    std::uint32_t fps = 60, height = 1080;
    RecorderQuality quality = RecorderQuality::Standard;
    std::uint32_t monitor = 0;
    std::string monitorName; // of another than the main one: numbers change with what is the main one
    std::string clipKey = "Alt+F8", shotKey = "Alt+F7";
    bool gameAudio = true, discordAudio = true, mic = false;
    EncoderPreference encoder = EncoderPreference::Auto;
    bool popup = true, sound = true; // after a save
    bool medal = false;              // save a clip whenever Medal saves one
    std::string folder;              // empty: the usual one
    RECORD_CITED(RecorderSettings, "Settings", DEFAULTED(enabled), DEFAULTED(when), DEFAULTED(seconds),
                 DEFAULTED(fps), DEFAULTED(height), DEFAULTED(quality), DEFAULTED(monitor),
                 DEFAULTED(monitorName), DEFAULTED(clipKey), DEFAULTED(shotKey), DEFAULTED(gameAudio),
                 DEFAULTED(discordAudio), DEFAULTED(mic), DEFAULTED(encoder), DEFAULTED(popup),
                 DEFAULTED(sound), DEFAULTED(medal), DEFAULTED(folder))
};

struct RecorderMonitor {
    std::uint32_t index = 0;
    std::string name;
    std::uint32_t width = 0, height = 0;
    bool primary = false;
    RECORD(RecorderMonitor, index, name, width, height, primary)
};

struct RecorderState {
    std::optional<std::string> unsupported; // why this PC cannot record
    bool installed = false, installing = false;
    std::uint64_t downloadBytes = 0;
    bool recording = false;
    std::optional<std::string> error, encoder;
    std::vector<std::string> encoders, tracks;
    std::vector<RecorderMonitor> monitors;
    RecorderSettings settings;
    std::optional<std::string> clipKeyError, shotKeyError;
    bool discordRunning = false;
    std::string folder;
    std::uint32_t buffered = 0; // seconds
    std::optional<std::string> game;
    RECORD(RecorderState, unsupported, installed, installing, downloadBytes, recording, error, encoder,
           encoders, tracks, monitors, settings, clipKeyError, shotKeyError, discordRunning, folder, buffered,
           game)
};

// Of the encoder's download, in bytes.
struct InstallProgress {
    std::uint64_t done = 0, total = 0;
    RECORD(InstallProgress, done, total)
};

struct NewClip {
    std::string id, name, game;
    std::string kind; // "video" or "image"
    double seconds = 0;
    std::uint64_t size = 0;
    RECORD(NewClip, id, name, game, kind, seconds, size)
};

struct ClipToast {
    std::string kind; // "clip", "shot" or "problem"
    std::string title, detail;
    std::optional<std::string> thumb;
    RECORD(ClipToast, kind, title, detail, thumb)
};

// ---- The library ----

// What the user decided about it.
struct ClipChoices {
    std::vector<std::string> custom;    // added folders
    std::vector<std::string> disabled;  // sources
    std::vector<std::string> favorites; // clips
    RECORD_CITED(ClipChoices, "Saved", DEFAULTED(custom), DEFAULTED(disabled), DEFAULTED(favorites))
};

struct Mate {
    std::string username, displayName;
    std::optional<std::string> avatarUrl;
    RECORD(Mate, username, displayName, avatarUrl)
};

// Who played along, from when to when.
struct PlayedTogether {
    std::int64_t from = 0, to = 0;
    std::vector<Mate> people;
    RECORD_CITED(PlayedTogether, "Together", from, to, people)
};

struct ClipFolder {
    std::string id, label, path;
    bool custom = false, enabled = false, exists = false;
    RECORD(ClipFolder, id, label, path, custom, enabled, exists)
};

struct ClipRow {
    std::string id;
    std::string kind; // "video" or "image"
    std::string name, game, source;
    std::int64_t takenAt = 0;
    std::uint64_t size = 0;
    bool favorite = false, playable = false;
    std::vector<Mate> with;
    RECORD(ClipRow, id, kind, name, game, source, takenAt, size, favorite, playable, with)
};

struct PlayableResult {
    std::string id;
    bool cached = false;
    RECORD(PlayableResult, id, cached)
};

// ---- The editor ----

struct AudioTrack {
    std::uint64_t index = 0;
    std::string title;
    double ends = 0; // seconds, 0 where the file does not tell; not for the page
    RECORD(AudioTrack, index, title)
};

struct ClipProbe {
    double duration = 0;                 // seconds
    std::uint32_t width = 0, height = 0; // as it is shown: phones turn their pictures
    double fps = 0;
    std::uint32_t bitrateKbps = 0;
    bool hasVideo = false;
    std::vector<AudioTrack> audio;
    std::string picture_format; // "h264"; this and the next not for the page
    double picture_ends = 0;    // like a track's
    RECORD(ClipProbe, duration, width, height, fps, bitrateKbps, hasVideo, audio)
};

struct EditorTrack {
    std::uint64_t index = 0;
    std::string title;
    std::optional<std::string> file;
    RECORD(EditorTrack, index, title, file)
};

struct EditorMarker {
    double at = 0; // seconds
    std::string title;
    RECORD_CITED(EditorMarker, "Marker", at, title)
};

// Lies beside a clip.
struct Sidecar {
    std::vector<EditorMarker> markers;
    RECORD(Sidecar, DEFAULTED(markers))
};

// The same file as it is written for a moment that a game marked.
struct MomentSidecar {
    std::string game;
    std::vector<EditorMarker> markers;
    std::string moment, title;
    RECORD(MomentSidecar, game, markers, moment, title)
};

struct EditorClip {
    std::string id;
    ClipProbe probe;
    std::vector<EditorTrack> tracks;
    std::vector<EditorMarker> markers;
    RECORD(EditorClip, id, probe, tracks, markers)
};

struct Crop {
    std::uint32_t x = 0, y = 0, w = 0, h = 0;
    RECORD(Crop, x, y, w, h)
};

// Also takes "width" and "height".
template <>
struct Value<Crop> {
    static bool read(Reading&, const ParsedJson&, Crop&);
    static void write(JsonWriter& writer, const Crop& crop)
    {
        write_record(writer, &crop, Crop::record_type());
    }
};

struct TrackMix {
    std::uint64_t index = 0;
    double volume = 1;
    bool mute = false;
    RECORD_CITED(TrackMix, "Mix", index, volume, mute)
};

enum class ExportTarget { Save, Discord };
SPELLINGS(ExportTarget, "save", "discord")

struct ExportRequest {
    double start = 0, end = 0; // seconds
    std::optional<Crop> crop;
    std::vector<TrackMix> tracks;
    ExportTarget target{};
    RECORD_CITED(ExportRequest, "Request", start, end, crop, DEFAULTED(tracks), target)
};

// Of an export or a playable copy of that clip.
struct ClipProgress {
    std::string id;
    double fraction = 0;
    RECORD(ClipProgress, id, fraction)
};

struct ExportResult {
    std::string id, name;
    std::uint64_t size = 0;
    double seconds = 0;
    bool copied = false; // to the clipboard
    RECORD(ExportResult, id, name, size, seconds, copied)
};

namespace events {
inline constexpr Event<NewClip> clips_new{"clips:new"};
inline constexpr Event<ClipProgress> clips_progress{"clips:progress"};
inline constexpr Event<> clips_recorder{"clips:recorder"};
inline constexpr Event<InstallProgress> clips_install{"clips:install"};
inline constexpr Event<> clip_toast_update{"clip-toast:update"};
}

}
