// Makes files of what is on the screen or was just now, and tells the person. All but mark_moment wait for
// ffmpeg.
#pragma once

#include "calls/tones.h"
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

class Saver {
public:
    Saver(Core& core, Encoder& encoder, Recorder& recorder)
        : core_(core), encoder_(encoder), recorder_(recorder)
    {}

    Result<NewClip> save_clip();
    Result<NewClip> save_screenshot();
    // Whether a clip will be made of it, once it is over.
    bool mark_moment(Moment moment);

    Guarded<std::optional<ClipToast>> toast; // the last one

private:
    struct Saved {
        NewClip clip;
        Path path;
        double overhang = 0; // seconds that it goes on after the end that was asked for
    };
    struct ClipWish {
        std::string game, title;
        Seconds length;
        std::optional<std::int64_t> end; // unix milliseconds; now when there is none
    };
    struct Wording;
    static const Wording of_clips, of_screenshots;

    Result<> accept_request(Milliseconds pause);
    Result<Saved> join_clip(const ClipWish& wish);
    Result<Saved> take_screenshot();
    void save_moment(const Moment& moment);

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
};

}
