// Keeps the last seconds of screen and sound at hand, whenever the settings say so.
#pragma once

#include "clips/encoder/encoder.h"
#include "platform/hold.h"

namespace pexlo {

class Film;
class Recording;

class Recorder {
public:
    struct Running {
        bool has_begun = false; // there is something to make a clip of
        EncoderKind kind{};
        std::vector<std::string> tracks;

        bool operator==(const Running&) const = default;
    };
    struct Status {
        std::optional<Running> running;
        std::optional<std::string> error;

        bool operator==(const Status&) const = default;
    };

    Recorder(Core& core, Encoder& encoder, const Path& folder);
    ~Recorder();
    void begin();

    RecorderSettings settings() const { return settings_.copy(); }
    // With the number that the chosen monitor has among today's.
    RecorderSettings settings_by_now();
    Result<> change_settings(RecorderSettings settings);
    Signal<> settings_changed;
    Path output_folder() const;

    Status status() const { return status_.copy(); }
    // What is being recorded, from the first piece on.
    std::shared_ptr<Film> film() const { return film_.copy(); }
    bool is_recording() const { return film() != nullptr; }
    Signal<> passed; // after each look at the recording, on the recorder's thread

    const Path work_folder;      // emptied when the program starts and when it ends
    const Path unfinished_notes; // see NewFile
    // For as long as this is held, what is kept reaches back a minute at least.
    Hold keep_a_minute();

private:
    void pass();
    bool is_wanted(const RecorderSettings& settings) const;
    void watch_recording(const RecorderSettings& settings);
    void start_recording(const RecorderSettings& settings);
    void note_failure(std::string sentence);
    void publish();
    void wake();

    Core& core_;
    Encoder& encoder_;
    const Path films_folder_, settings_file_;
    Guarded<RecorderSettings> settings_;
    std::mutex saving_settings_;
    Guarded<Status> status_;
    Guarded<std::shared_ptr<Film>> film_;
    std::atomic<int> minute_keepers_ = 0;
    Bell bell_;
    std::atomic<bool> try_at_once_ = false;

    // The recorder's own thread alone touches these.
    std::unique_ptr<Recording> recording_;
    std::uint64_t recordings_ = 0;
    std::optional<std::string> error_;
    std::uint32_t failures_ = 0; // in a row
    Milliseconds next_try_{0};
};

}
