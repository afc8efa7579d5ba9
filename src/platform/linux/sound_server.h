// A connection to the sound server (PulseAudio, or PipeWire in its place). It has no thread: things happen
// while its owner waits in run_until.
#pragma once

#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include <pulse/pulseaudio.h>

#include "base/clock.h"
#include "platform/processes.h"

namespace pexlo {

struct EndSoundStream {
    void operator()(pa_stream* stream) const;
};
using SoundStream = std::unique_ptr<pa_stream, EndSoundStream>;

// What one program sends to one pair of speakers.
struct PlayedStream {
    std::uint32_t index;
    ProcessId process;
    bool paused;
    bool unheard; // it only comes out of a microphone
};

class SoundServer {
public:
    static constexpr Milliseconds patience{3000};

    // Null when there is none. It waits that long for each answer.
    static std::unique_ptr<SoundServer> connect(Milliseconds answers_within = patience);
    ~SoundServer();

    pa_context* context() const { return context_; }
    bool is_connected() const { return pa_context_get_state(context_) == PA_CONTEXT_READY; }

    // Whether it was done within that time. What has arrived already is taken in also when the time is 0.
    bool run_until(const std::function<bool()>& done, Milliseconds time);

    // The processes that are connected to it, but for what only plays: the page's engine connects anew for
    // each stream. None when it does not answer.
    std::optional<std::vector<ProcessId>> clients();
    std::vector<PlayedStream> played_streams();
    // The device that gives what the speakers play; none without speakers.
    std::optional<std::string> monitor();
    std::string microphone();
    // From now on `changed` is set whenever something of that kind has changed.
    void watch(pa_subscription_mask_t kind, bool& changed);

private:
    SoundServer() = default;
    int run_once(Milliseconds time);
    std::set<std::uint32_t> ways_to_microphones();
    void await(pa_operation* asking);

    pa_mainloop* loop_ = pa_mainloop_new();
    pa_context* context_ = loop_ ? pa_context_new(pa_mainloop_get_api(loop_), "Pexlo") : nullptr;
    Milliseconds answers_within_ = patience;
    std::map<std::uint32_t, ProcessId> players_; // by stream: looking for one takes a while
};

}
