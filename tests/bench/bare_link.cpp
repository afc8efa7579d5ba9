// The least that brings an encoder's FLV, read from descriptor 3, to a browser: what Pexlo Link is measured
// against. Prints "offer BASE64" and "candidate TEXT", and reads the answer as one line of Base64.
#include <iostream>
#include <string>

#include <gst/gst.h>
#include <gst/sdp/sdp.h>

extern "C" {
// Declared by hand, so the order and types of the fields must match the library's own struct: the
// offer that webrtcbin makes is read through it.
struct GstWebRTCSessionDescription {
    int type;
    GstSDPMessage* sdp;
};
// The description takes over `sdp`, so the caller must not free it afterwards.
GstWebRTCSessionDescription* gst_webrtc_session_description_new(int type, GstSDPMessage* sdp);
}

int main()
{
    constexpr int answer_type = 3;
    // Used both as the caps of the packets and as the codec preference, so the offer and the
    // stream agree. The ssrc here must equal the payloader's.
    const std::string format = "application/x-rtp,media=video,encoding-name=H264,payload=96,clock-rate=90000,"
                               "ssrc=(uint)1,packetization-mode=(string)1,profile-level-id=(string)42e01f";
    // `config-interval=-1` repeats the parameter sets before each key frame, so a browser that
    // joins late can start decoding. `capssetter` replaces the payloader's caps with `format`,
    // whatever profile the encoder wrote.
    const auto parts = "webrtcbin name=webrtc fdsrc fd=3 blocksize=65536 ! flvdemux ! h264parse "
                       "! rtph264pay ssrc=1 mtu=1200 config-interval=-1 aggregate-mode=zero-latency "
                       "! capssetter replace=true caps=\"" +
                       format + "\" ! webrtc.sink_0";
    gst_init(nullptr, nullptr);
    auto* pipeline = gst_parse_launch(parts.c_str(), nullptr);
    auto* webrtc = gst_bin_get_by_name(GST_BIN(pipeline), "webrtc");

    GObject *transceiver, *ice, *agent;
    // Naming `webrtc.sink_0` in the pipeline has already requested this pad, and its transceiver
    // with it. The preferences must be set before the offer is made.
    g_object_get(gst_element_get_static_pad(webrtc, "sink_0"), "transceiver", &transceiver, nullptr);
    g_object_set(transceiver, "codec-preferences", gst_caps_from_string(format.c_str()), "do-nack", TRUE,
                 nullptr);
    g_object_get(webrtc, "ice-agent", &ice, nullptr);
    g_object_get(ice, "agent", &agent, nullptr);
    // Leaves plain UDP, and the loopback address below keeps the connection on this PC.
    g_object_set(agent, "upnp", FALSE, "ice-tcp", FALSE, nullptr);
    gboolean added;
    g_signal_emit_by_name(ice, "add-local-ip-address", "127.0.0.1", &added);
    // The plus turns the lambda into a plain function pointer, which `G_CALLBACK` can cast.
    auto tell = +[](GstElement*, guint, char* candidate) { g_print("candidate %s\n", candidate); };
    g_signal_connect(webrtc, "on-ice-candidate", G_CALLBACK(tell), nullptr);
    gst_element_set_state(pipeline, GST_STATE_PLAYING);

    auto* promise = gst_promise_new();
    g_signal_emit_by_name(webrtc, "create-offer", nullptr, promise);
    gst_promise_wait(promise);
    auto* offer = static_cast<GstWebRTCSessionDescription*>(
        g_value_get_boxed(gst_structure_get_value(gst_promise_get_reply(promise), "offer")));
    std::string text = gst_sdp_message_as_text(offer->sdp);
    // An SDP has many lines; Base64 makes it one. Candidates are gathered only after the local
    // description is set, so this line comes out before them.
    g_print("offer %s\n", g_base64_encode(reinterpret_cast<const guchar*>(text.data()), text.size()));
    g_signal_emit_by_name(webrtc, "set-local-description", offer, nullptr);

    std::getline(std::cin, text);
    gsize length;
    // Decoding shortens the text, four characters to at most three bytes, so the rest must be cut
    // off before it is parsed.
    g_base64_decode_inplace(text.data(), &length);
    text.resize(length);
    GstSDPMessage* answer;
    gst_sdp_message_new_from_text(text.c_str(), &answer);
    g_signal_emit_by_name(webrtc, "set-remote-description",
                          gst_webrtc_session_description_new(answer_type, answer), nullptr);
    // The pipeline streams on its own threads while this one waits.
    std::cin.get(); // until the input ends
    std::_Exit(0);
}
