// End-to-end encryption: what is sealed and signed, what the service publishes, what this PC remembers. Keys
// and signatures are base64.
#pragma once

#include "base/event.h"
#include "records/chat.h"
#include "records/qr_code.h"

namespace pexlo {

// ---- Sealed or signed: the exact bytes matter to whoever opens them ----

struct SealedFile {
    std::string id;
    std::string n, m;   // name and media type
    std::int64_t s = 0; // size in bytes
    Secret k;           // key
    std::string p;      // nonce prefix of its chunks
    RECORD(SealedFile, id, n, m, s, k, p)
};

struct MessagePayload {
    std::uint8_t v = 1;
    std::string t;                // text
    std::optional<std::string> g; // a game's slug
    std::vector<SealedFile> f;
    std::string r; // the sender's reference
    RECORD_CITED(MessagePayload, "Payload", v, DEFAULTED(t), LEFT_OUT(g), LEFT_OUT(f), DEFAULTED(r))
};

// A channel's key for one device.
struct KeyPayload {
    std::uint8_t v = 1;
    std::string c;       // channel
    std::uint32_t e = 0; // epoch
    Secret k;
    RECORD(KeyPayload, v, c, e, k)
};

struct SignedText {
    std::uint8_t e = 1;
    std::string p; // the text
    std::string s; // its signature
    RECORD_CITED(SignedText, "Wrapped", e, p, s)
};

// Why something could not be sealed or opened: said(spelling(SealError::Signature)).
enum class SealError { Random, Unknown, Signature, Content };
SPELLINGS(SealError, "The system could not make random numbers.",
          "That is not a message this program can read.", "The signature does not match.",
          "It could not be decrypted.")

// ---- Published by the service ----

struct E2eIdentity {
    std::string userId, username, enc, sign;
    std::uint32_t generation = 0;
    std::string certificate;
    RECORD(E2eIdentity, userId, username, enc, sign, generation, certificate)
};

struct PublishedKeys {
    std::vector<E2eIdentity> keys;
    RECORD_CITED(PublishedKeys, "Keys", keys)
};

struct E2eMine {
    std::string userId;
    std::optional<E2eIdentity> identity;
    std::optional<std::string> backup; // sealed with the recovery key
    RECORD(E2eMine, userId, identity, backup)
};

struct WrappedKey {
    std::uint32_t epoch = 0;
    std::string wrapped; // a sealed KeyPayload
    std::string from;
    RECORD(WrappedKey, epoch, wrapped, from)
};

struct ChannelKeysWire {
    std::uint32_t epoch = 0;
    bool rotate = false;
    std::vector<WrappedKey> mine;
    std::vector<std::string> missing, readers;
    bool orphaned = false;
    RECORD(ChannelKeysWire, epoch, DEFAULTED(rotate), DEFAULTED(mine), DEFAULTED(missing), DEFAULTED(readers),
           DEFAULTED(orphaned))
};

// ---- Remembered by this PC ----

struct OldKeys {
    std::string enc, sign;
    std::uint32_t generation = 0;
    RECORD(OldKeys, enc, sign, generation)
};

// The keys that this PC has accepted as somebody's.
struct PeerPin {
    std::string enc, sign;
    std::uint32_t generation = 0;
    bool verified = false;         // the user compared the safety number
    std::vector<OldKeys> previous; // newest first
    RECORD_CITED(PeerPin, "Pin", enc, sign, generation, DEFAULTED(verified), DEFAULTED(previous))
};

struct FileCandidate {
    Secret key;
    std::string prefix, name, mime;
    std::int64_t size = 0;
    bool verified = false;
    RECORD(FileCandidate, key, prefix, name, mime, size, DEFAULTED(verified))
};

// How to open a sealed file that a message brought.
struct FileEntry {
    Secret key;
    std::string prefix, name, mime;
    std::int64_t size = 0;
    std::int64_t at = 0; // unix seconds
    bool verified = false;
    std::vector<FileCandidate> more; // other keys that came for the same file
    RECORD(FileEntry, key, prefix, name, mime, size, at, DEFAULTED(verified), LEFT_OUT(more))
};

// ---- For the page ----

struct E2eStatus {
    std::string state; // "unknown", "ready", "restore" or "unavailable"
    bool recoveryPending = false, offerPhone = false;
    std::uint32_t generation = 0;
    bool replaced = false; // in "restore": the account has other keys now than this PC had
    RECORD(E2eStatus, state, recoveryPending, offerPhone, generation, LEFT_OUT(replaced))
};

struct RecoveryKey {
    Secret key; // base32
    std::optional<QrCode> qr;
    RECORD(RecoveryKey, key, qr)
};

struct PeerSafety {
    std::string state; // "ok", "changed", "nokeys" or "unavailable"
    bool verified = false;
    std::string safetyNumber, newSafetyNumber;
    RECORD(PeerSafety, state, verified, safetyNumber, newSafetyNumber)
};

// A sealed item of a channel that the page wants opened.
struct ToOpen {
    std::string id, body, author;
    std::vector<std::string> files;
    RECORD(ToOpen, id, body, author, DEFAULTED(files))
};

struct OpenedMessage {
    std::string id;
    std::optional<std::string> text, bytes;
    std::vector<ChatFile> files;
    std::optional<GameCard> game;
    std::optional<std::string> locked; // why it stays shut: "setup", "changed", "keys" or "unreadable"
    bool unverified = false;
    RECORD(OpenedMessage, id, text, bytes, files, game, locked, unverified)
};

struct GroupSync {
    std::string state; // "ready" or "waiting"
    std::uint32_t epoch = 0, without = 0;
    std::vector<std::string> changed;
    RECORD(GroupSync, state, epoch, without, changed)
};

namespace events {
inline constexpr Event<> e2e_changed{"e2e:changed"};
}

}
