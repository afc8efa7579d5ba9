#pragma once

#include "base/record.h"

namespace pexlo {

struct VaultEntryInput {
    std::string id, title, username, password, url, notes, folder;
    bool favorite = false;
    std::string totp;
    RECORD_CITED(VaultEntryInput, "EntryInput", DEFAULTED(id), title, DEFAULTED(username),
                 DEFAULTED(password), DEFAULTED(url), DEFAULTED(notes), DEFAULTED(folder),
                 DEFAULTED(favorite), DEFAULTED(totp))
};

struct SentTo {
    std::string id, to, toName, at;
    RECORD(SentTo, DEFAULTED(id), to, DEFAULTED(toName), at)
};

struct SentBy {
    std::string from, fromName, at;
    RECORD(SentBy, from, DEFAULTED(fromName), at)
};

struct VaultEntry {
    std::string id, title, username, password, url, notes, folder;
    bool favorite = false;
    std::string totp, createdAt, updatedAt, passwordChangedAt;
    std::vector<SentTo> sharedWith;
    std::optional<SentBy> sharedFrom;
    RECORD_CITED(VaultEntry, "Entry", id, title, username, password, url, notes, folder, favorite, totp,
                 createdAt, updatedAt, passwordChangedAt, DEFAULTED(sharedWith), DEFAULTED(sharedFrom))
};

struct EntryRow {
    std::string id, title, username, url, folder;
    bool favorite = false, hasTotp = false;
    std::string updatedAt;
    std::vector<SentTo> sharedWith;
    std::optional<SentBy> sharedFrom;
    RECORD(EntryRow, id, title, username, url, folder, favorite, hasTotp, updatedAt, sharedWith, sharedFrom)
};

struct VaultData {
    std::vector<VaultEntry> entries;
    std::uint32_t autoLockMinutes = 0;
    bool phoneCopy = false;
    RECORD(VaultData, DEFAULTED(entries), DEFAULTED(autoLockMinutes), DEFAULTED(phoneCopy))
};

struct VaultStatus {
    bool exists = false, unlocked = false;
    std::uint64_t entries = 0;
    std::uint32_t autoLockMinutes = 0;
    bool phoneCopy = false;
    RECORD(VaultStatus, exists, unlocked, entries, autoLockMinutes, phoneCopy)
};

struct VaultAudit {
    std::vector<std::string> weak;
    std::vector<std::vector<std::string>> reused;
    std::vector<std::string> old, empty;
    RECORD(VaultAudit, weak, reused, old, empty)
};

struct FillChoice {
    std::string id, title, username;
    RECORD(FillChoice, id, title, username)
};

struct FillCard {
    std::string launcher;
    bool web = false, locked = false;
    std::vector<FillChoice> choices;
    RECORD(FillCard, launcher, web, locked, choices)
};

struct TotpCode {
    std::string code;
    std::uint64_t remaining = 0;
    RECORD(TotpCode, code, remaining)
};

struct SharedEntry {
    std::string title, username, password, url, notes, totp;
    RECORD(SharedEntry, title, username, password, url, notes, totp)
};

struct ShareBody {
    std::string kind, from, to, at;
    SharedEntry entry;
    RECORD(ShareBody, kind, from, to, at, entry)
};

struct IncomingShareRow {
    std::string id, from, fromName, createdAt, expiresAt, title, username, url;
    bool hasPassword = false, hasTotp = false, verified = false;
    std::optional<std::string> problem;
    RECORD(IncomingShareRow, id, from, fromName, createdAt, expiresAt, title, username, url, hasPassword,
           hasTotp, verified, problem)
};

struct OutgoingShareRow {
    std::string id, to, toName, createdAt, expiresAt;
    RECORD(OutgoingShareRow, id, to, toName, createdAt, expiresAt)
};

struct SharesView {
    std::vector<IncomingShareRow> incoming;
    std::vector<OutgoingShareRow> outgoing;
    RECORD(SharesView, incoming, outgoing)
};

struct SharePerson {
    std::string username;
    std::optional<std::string> displayName;
    RECORD(SharePerson, username, DEFAULTED(displayName))
};

struct IncomingShare {
    std::string id;
    SharePerson from;
    std::string createdAt, expiresAt, envelope;
    RECORD(IncomingShare, id, from, createdAt, expiresAt, envelope)
};

struct OutgoingShare {
    std::string id;
    SharePerson to;
    std::string createdAt, expiresAt;
    RECORD(OutgoingShare, id, to, createdAt, expiresAt)
};

struct SharesList {
    std::vector<IncomingShare> incoming;
    std::vector<OutgoingShare> outgoing;
    RECORD(SharesList, DEFAULTED(incoming), DEFAULTED(outgoing))
};
}
