// Devices that belong together: this PC is paired with an account, hands its keys to other devices, and shows
// its screen to a phone or TV.
#pragma once

#include <variant>

#include "base/event.h"
#include "records/qr_code.h"

namespace pexlo {

// ---- Pairing ----

struct PairingCode {
    std::string code, expiresAt;
    std::optional<QrCode> qr;
    RECORD(PairingCode, code, expiresAt, qr)
};

struct OpenedPairing {
    std::string code;
    Secret pollSecret; // proves later that this PC opened the offer
    std::string expiresAt;
    RECORD(OpenedPairing, code, pollSecret, expiresAt)
};

struct Collected {
    bool approved = false;
    std::optional<Secret> token; // the session, once it is approved
    RECORD(Collected, approved, token)
};

// In the keyring. A token goes to the service that gave it, and to no other.
struct KeptToken {
    std::string origin;
    Secret token;
    std::string history; // `Store::id` of the one that it came with; earlier versions did not keep it
    RECORD(KeptToken, origin, token, DEFAULTED(history))
};

// ---- Handing keys from device to device ----

struct LinkDevice {
    std::string name, platform;
    RECORD(LinkDevice, name, platform)
};

struct LinkFlow {
    std::string kind; // "unlock", "phone", or empty while nothing goes on
    std::string stage =
        "idle"; // then "showing", "phone", "confirm", "sending", "done", "failed" or "expired"
    std::optional<QrCode> qr;
    std::optional<std::string> expiresAt;
    std::optional<LinkDevice> device;
    std::optional<std::string> problem; // a sentence
    std::optional<std::string> code;    // both devices show it, and the user compares
    RECORD(LinkFlow, kind, stage, qr, expiresAt, device, problem, code)
};

struct LinkMade {
    std::string id;
    Secret secret;
    std::string expiresAt;
    RECORD(LinkMade, id, secret, expiresAt)
};

struct LinkNewcomer {
    std::string name, platform;
    std::optional<std::string> pub, proof;
    RECORD(LinkNewcomer, DEFAULTED(name), DEFAULTED(platform), DEFAULTED(pub), DEFAULTED(proof))
};

struct LinkRead {
    std::string state; // "OPEN", "JOINED", "DONE", "EXPIRED"
    std::optional<LinkNewcomer> newcomer;
    std::optional<std::string> handoff, holderPub;
    RECORD(LinkRead, DEFAULTED(state), DEFAULTED(newcomer), DEFAULTED(handoff), DEFAULTED(holderPub))
};

struct LinkAnnounced {
    std::string id, name, platform, expiresAt, pub;
    RECORD(LinkAnnounced, id, DEFAULTED(name), DEFAULTED(platform), DEFAULTED(expiresAt), DEFAULTED(pub))
};

struct LinkApproved {
    std::string name;
    RECORD(LinkApproved, DEFAULTED(name))
};

// Why the keys could not be handed over: said(spelling(LinkError::OtherKeys)).
enum class LinkError { Random, Unknown, Proof, Content, OtherAccount, OtherKeys, NotScanned };
SPELLINGS(LinkError, "The system could not make random numbers.", "That is not a Pexlo link.",
          "The other device could not prove it scanned the code.",
          "What was handed over could not be opened.", "What was handed over belongs to another account.",
          "The keys handed over are not the ones this account published.",
          "This account has new keys. This PC takes them only from a device that scans its code, or with the "
          "recovery key.")

// ---- Showing this PC on another screen ----

struct ScreenSource {
    std::uint32_t n = 0; // 0 is the first monitor
    RECORD_CITED(ScreenSource, "variant Source::Screen", DEFAULTED(n))
};

// Found again by the program that it belongs to and its title.
struct WindowSource {
    std::string app, title;
    RECORD_CITED(WindowSource, "variant Source::Window", app, title)
};

// In JSON one object, whose "kind" ("screen" or "window") says which of the two it is.
using Source = std::variant<ScreenSource, WindowSource>;

template <>
struct Value<Source> {
    static bool read(Reading&, const ParsedJson&, Source&);
    static void write(JsonWriter&, const Source&);
};

enum class LinkQuality { Auto, Low, High };
SPELLINGS(LinkQuality, "auto", "low", "high")

struct LinkPrefs {
    bool enabled = true;
    Source source;
    LinkQuality quality = LinkQuality::Auto;
    bool pointer = false; // the viewer may move this PC's pointer
    bool sound = true;
    std::string monitorName; // of another than the main one: numbers change with what is the main one
    RECORD_CITED(LinkPrefs, "Settings", DEFAULTED(enabled), DEFAULTED(source), DEFAULTED(quality),
                 DEFAULTED(pointer), DEFAULTED(sound), DEFAULTED(monitorName))
};

struct LinkViewer {
    std::string id, name, platform;
    RECORD(LinkViewer, id, name, platform)
};

struct LinkHostStatus {
    bool enabled = false;   // now
    bool automatic = false; // by itself, as the preferences say
    LinkQuality quality = LinkQuality::Auto;
    bool pointer = false, sound = false;
    std::optional<bool> pointerNow; // in the running session
    bool controllerSupport = false, running = false;
    std::uint16_t port = 0;
    std::vector<std::string> addresses;
    bool encoderInstalled = false, installing = false;
    std::optional<std::string> encoder;
    Source source;
    std::optional<LinkViewer> viewer;
    bool streaming = false;
    std::optional<bool> virtualController;
    std::optional<std::string> error;
    RECORD(LinkHostStatus, enabled, KEYED(automatic, "auto"), quality, pointer, sound, pointerNow,
           controllerSupport, running, port, addresses, encoderInstalled, installing, encoder, source, viewer,
           streaming, virtualController, error)
};

// The device that a viewer's ticket belongs to.
struct LinkAsking {
    std::string id, name, platform;
    std::optional<std::string> key;
    RECORD(LinkAsking, id, name, platform, DEFAULTED(key))
};

// Sealed for the user's phone: this PC offers to show itself there.
struct ShowPayload {
    std::uint8_t v = 1;
    std::string name, what;
    std::uint64_t at = 0; // unix milliseconds
    std::string thumb;    // base64
    RECORD(ShowPayload, v, name, what, at, thumb)
};

namespace events {
inline constexpr Event<std::optional<std::string>> pairing_expired{"pairing:expired"};
inline constexpr Event<LinkFlow> link_asked{"link:asked"};
inline constexpr Event<LinkFlow> link_changed{"link:changed"};
inline constexpr Event<LinkHostStatus> link_state{"link:state"};
inline constexpr Event<std::string> link_problem{"link:problem"};
}

}
