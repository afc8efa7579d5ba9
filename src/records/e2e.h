#pragma once

#include "base/record.h"

namespace pexlo {

struct GroupItem {
    std::string id, body, author;
    std::vector<std::string> files;
    RECORD_CITED(GroupItem, "ToOpen", id, body, author, DEFAULTED(files))
};

struct GroupKeyPayload {
    std::uint8_t v = 0;
    std::string c;
    std::uint32_t e = 0;
    std::string k;
    RECORD_CITED(GroupKeyPayload, "KeyPayload", v, c, e, k)
};

struct SealedFile {
    std::string id, n, m;
    std::int64_t s = 0;
    std::string k, p;
    RECORD(SealedFile, id, n, m, s, k, p)
};

struct MessagePayload {
    std::uint8_t v = 0;
    std::string t;
    std::optional<std::string> g;
    std::vector<SealedFile> f;
    std::string r;
    RECORD_CITED(MessagePayload, "Payload", v, DEFAULTED(t), LEFT_OUT(g), LEFT_OUT(f), DEFAULTED(r))
};

struct WrappedText {
    std::uint8_t e = 0;
    std::string p, s;
    RECORD_CITED(WrappedText, "Wrapped", e, p, s)
};

struct PeerPin {
    std::string enc, sign;
    std::uint32_t generation = 0;
    bool verified = false;
    std::vector<OldKeys> previous;
    RECORD_CITED(PeerPin, "Pin", enc, sign, generation, DEFAULTED(verified), DEFAULTED(previous))
};

struct SealedFileEntry {
    std::string key, prefix, name, mime;
    std::int64_t size = 0, at = 0;
    bool verified = false;
    std::vector<FileCandidate> more;
    RECORD_CITED(SealedFileEntry, "FileEntry", key, prefix, name, mime, size, at, DEFAULTED(verified),
                 LEFT_OUT(more))
};

struct OpenedMessage {
    std::string id;
    std::optional<std::string> text, bytes;
    std::vector<ChatFile> files;
    std::optional<GameCard> game;
    std::optional<std::string> locked;
    bool unverified = false;
    RECORD(OpenedMessage, id, text, bytes, files, game, locked, unverified)
};

struct PeerSafety {
    std::string state;
    bool verified = false;
    std::string safetyNumber, newSafetyNumber;
    RECORD(PeerSafety, state, verified, safetyNumber, newSafetyNumber)
};

struct E2eStatus {
    std::string state;
    bool recoveryPending = false, offerPhone = false;
    std::uint32_t generation = 0;
    RECORD(E2eStatus, state, recoveryPending, offerPhone, generation)
};

struct RecoveryKey {
    std::string key;
    std::optional<QrCode> qr;
    RECORD(RecoveryKey, key, qr)
};

struct GroupSync {
    std::string state;
    std::uint32_t epoch = 0, without = 0;
    std::vector<std::string> changed;
    RECORD(GroupSync, state, epoch, without, changed)
};

struct E2eIdentity {
    std::string userId, username, enc, sign;
    std::int64_t generation = 0;
    std::string certificate;
    RECORD(E2eIdentity, userId, username, enc, sign, generation, certificate)
};

struct PeerKeys {
    std::vector<E2eIdentity> keys;
    RECORD_CITED(PeerKeys, "Keys", keys)
};

struct E2eMine {
    std::string userId;
    std::optional<E2eIdentity> identity;
    std::optional<std::string> backup;
    RECORD(E2eMine, userId, identity, backup)
};

struct WrappedKey {
    std::int64_t epoch = 0;
    std::string wrapped, from;
    RECORD(WrappedKey, epoch, wrapped, from)
};

struct ChannelKeysWire {
    std::int64_t epoch = 0;
    bool rotate = false;
    std::vector<WrappedKey> mine;
    std::vector<std::string> missing, readers;
    bool orphaned = false;
    RECORD(ChannelKeysWire, epoch, DEFAULTED(rotate), DEFAULTED(mine), DEFAULTED(missing), DEFAULTED(readers),
           DEFAULTED(orphaned))
};
}
