#pragma once

#include "base/record.h"

namespace pexlo {

struct TrackMix {
    std::uint64_t index = 0;
    double volume = 0;
    bool mute = false;
    RECORD_CITED(TrackMix, "Mix", index, volume, mute)
};

struct ExportRequest {
    double start = 0, end = 0;
    std::optional<Crop> crop;
    std::vector<TrackMix> tracks;
    ExportTarget target;
    RECORD_CITED(ExportRequest, "Request", start, end, crop, DEFAULTED(tracks), target)
};

struct SavedClipFolders {
    std::vector<std::string> custom, disabled, favorites;
    RECORD_CITED(SavedClipFolders, "Saved", DEFAULTED(custom), DEFAULTED(disabled), DEFAULTED(favorites))
};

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
    std::string id, kind, name, game, source;
    std::int64_t takenAt = 0;
    std::uint64_t size = 0;
    bool favorite = false, playable = false;
    std::vector<Mate> with;
    RECORD(ClipRow, id, kind, name, game, source, takenAt, size, favorite, playable, with)
};

struct AudioTrack {
    std::uint64_t index = 0;
    std::string title;
    RECORD(AudioTrack, index, title)
};

struct ClipProbe {
    double duration = 0;
    std::uint32_t width = 0, height = 0;
    double fps = 0;
    std::uint32_t bitrateKbps = 0;
    bool hasVideo = false;
    std::vector<AudioTrack> audio;
    RECORD(ClipProbe, duration, width, height, fps, bitrateKbps, hasVideo, audio)
};

struct EditorTrack {
    std::uint64_t index = 0;
    std::string title;
    std::optional<std::string> file;
    RECORD(EditorTrack, index, title, file)
};

struct EditorMarker {
    double at = 0;
    std::string title;
    RECORD(EditorMarker, at, title)
};

struct EditorClip {
    std::string id;
    ClipProbe probe;
    std::vector<EditorTrack> tracks;
    std::vector<EditorMarker> markers;
    RECORD(EditorClip, id, probe, tracks, markers)
};

struct ExportResult {
    std::string id, name;
    std::uint64_t size = 0;
    double seconds = 0;
    bool copied = false;
    RECORD(ExportResult, id, name, size, seconds, copied)
};

struct RecorderSettings {
    bool enabled = false;
    RecordWhen when;
    std::uint32_t seconds = 0, fps = 0, height = 0;
    RecorderQuality quality;
    std::uint32_t monitor = 0;
    std::string clipKey, shotKey;
    bool gameAudio = false, discordAudio = false, mic = false;
    EncoderKind encoder;
    bool popup = false, sound = false, medal = false;
    std::string folder;
    RECORD(RecorderSettings, DEFAULTED(enabled), DEFAULTED(when), DEFAULTED(seconds), DEFAULTED(fps),
           DEFAULTED(height), DEFAULTED(quality), DEFAULTED(monitor), DEFAULTED(clipKey), DEFAULTED(shotKey),
           DEFAULTED(gameAudio), DEFAULTED(discordAudio), DEFAULTED(mic), DEFAULTED(encoder),
           DEFAULTED(popup), DEFAULTED(sound), DEFAULTED(medal), DEFAULTED(folder))
};

struct RecorderMonitor {
    std::uint32_t index = 0;
    std::string name;
    std::uint32_t width = 0, height = 0;
    bool primary = false;
    RECORD(RecorderMonitor, index, name, width, height, primary)
};

struct RecorderState {
    std::optional<std::string> unsupported;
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
    std::uint32_t buffered = 0;
    std::optional<std::string> game;
    RECORD(RecorderState, unsupported, installed, installing, downloadBytes, recording, error, encoder,
           encoders, tracks, monitors, settings, clipKeyError, shotKeyError, discordRunning, folder, buffered,
           game)
};

struct NewClip {
    std::string id, name, game, kind;
    double seconds = 0;
    std::uint64_t size = 0;
    RECORD(NewClip, id, name, game, kind, seconds, size)
};

struct ClipToast {
    std::string kind, title, detail;
    std::optional<std::string> thumb;
    RECORD(ClipToast, kind, title, detail, thumb)
};

struct PlayableResult {
    std::string id;
    bool cached = false;
    RECORD(PlayableResult, id, cached)
};
}
