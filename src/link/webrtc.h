// One WebRTC connection that sends H.264 and Opus and takes the viewer's input. GStreamer is loaded with the
// first of them, so a PC that nobody watches never pays for it.
#pragma once

#include <functional>
#include <memory>
#include <string>

#include "base/result.h"
#include "platform/network.h"

namespace pexlo {

// Called on threads of the connection's, also a moment after it has gone.
struct WebRtcEvents {
    std::function<void(unsigned line, std::string candidate)> candidate;
    std::function<void(std::string)> input;
};

class WebRtc {
public:
    enum class State { Connecting, Connected, Broken };

    virtual ~WebRtc() = default;

    // `send` gets the offer before there is any candidate.
    virtual bool offer(const std::function<void(std::string sdp)>& send) = 0;
    virtual bool take_answer(const std::string& sdp) = 0;
    virtual void take_candidate(unsigned line, const std::string& candidate) = 0;
    virtual State state() = 0;
    // How often so far: a viewer asks when its picture has broken.
    virtual std::size_t key_pictures_wanted() const = 0;

    // Neither waits: what the network does not take is dropped.
    virtual void send_picture(std::string_view access_unit) = 0; // from any thread
    virtual void send_sound(std::string_view frames) = 0;        // in the form of platform/sound.h
};

Result<std::unique_ptr<WebRtc>> open_webrtc(Network& network, WebRtcEvents events);

}
