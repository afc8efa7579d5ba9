// Makes files of what is on the screen or was just now, and tells the person. All of it waits for ffmpeg.
#pragma once

#include <condition_variable>
#include <shared_mutex>

#include "calls/tones.h"
#include "clips/recorder/film.h"
#include "clips/recorder/recorder.h"

namespace pexlo {

// Something that happened in a game, as the game tells it.
struct Moment {
    std::string key, game;
    std::string title;   // in the person's language
    std::int64_t at = 0; // unix milliseconds
    std::int32_t importance = 0;
    Milliseconds before{0}, after{0}; // how much belongs to it
};

// What is to become a clip, in unix milliseconds. It stays for as long as this lives.
class WantedScene {
public:
    WantedScene(std::shared_ptr<Film> of, std::int64_t when, Milliseconds length)
        : film(std::move(of)), from(when - length.count()), until(when), kept_(film->keep_from(from))
    {}

    const std::shared_ptr<Film> film;
    const std::int64_t from, until;

private:
    Hold kept_;
};

class Saver {
public:
    Saver(Core& core, Encoder& encoder, Recorder& recorder)
        : core_(core), encoder_(encoder), recorder_(recorder)
    {}

    Result<NewClip> save_clip();
    Result<NewClip> save_screenshot();
    void save_moment(const Moment& moment, const WantedScene& scene);
    // For the program's end: what is being saved is on the disk then, or takes too long.
    void finish();

    Guarded<std::optional<ClipToast>> toast; // the last one

private:
    struct Saved {
        NewClip clip;
        Path path;
        std::int64_t began = 0;  // unix milliseconds
        Milliseconds missing{0}; // at the end, because the PC was too busy
    };
    struct Wording;
    static const Wording of_clips, of_screenshots;

    Hold note_saving();
    Result<> accept_request(Milliseconds pause);
    Result<Saved> join_clip(const WantedScene& wanted, std::int64_t from, const std::string& game,
                            std::string_view title);
    void await_picture(const Film& film, std::int64_t time);
    Result<Saved> take_screenshot();

    Result<NewClip> conclude(const Wording& wording, const Result<Saved>& saved);
    void show_saved(const Saved& saved, ClipToast content);
    void show(ClipToast content);
    void play(Tone tone);
    std::string game() const;

    Core& core_;
    Encoder& encoder_;
    Recorder& recorder_;
    Guarded<std::optional<Milliseconds>> last_request_;
    std::mutex joining_;
    std::shared_mutex notes_; // shared while a screenshot is taken: a note that came then would be in it

    std::mutex mutex_;
    std::condition_variable saved_;
    int saving_ = 0; // files
};

}
