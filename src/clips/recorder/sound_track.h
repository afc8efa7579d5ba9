#pragma once

#include <thread>

#include "clips/encoder/encoder_process.h"
#include "core/core.h"
#include "platform/local_sockets.h"

namespace pexlo {

enum class TrackKind { Game, Discord, Microphone };

// One sound of a recording, on its way to ffmpeg. What cannot be captured is silence.
class SoundTrack {
public:
    static Result<std::unique_ptr<SoundTrack>> open(Core& core, TrackKind kind);
    SoundTrack(Core& core, TrackKind kind, std::string socket, std::unique_ptr<LocalListener> listener);
    ~SoundTrack();

    std::string label() const;
    Arguments input() const;

    // Held back until the picture has begun, which was at this uptime. Only the first call counts.
    void release(Milliseconds picture_began);
    bool has_ended() const { return has_ended_; } // ffmpeg has stopped taking it

private:
    void serve(std::stop_token stop);
    void stream(LocalConnection& encoder, Milliseconds start, std::stop_token stop);

    Core& core_;
    const TrackKind kind_;
    const std::string socket_;
    const std::unique_ptr<LocalListener> listener_;
    Guarded<std::optional<Milliseconds>> picture_began_;
    Bell released_;
    std::atomic<bool> has_ended_ = false;
    std::jthread thread_;
};

}
