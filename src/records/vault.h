// The password vault: its content, what the page sees of it, and logins shared between people. Passwords,
// notes and two-factor secrets are Secrets here, so a record that holds them is moved, not copied.
#pragma once

#include "base/event.h"

namespace pexlo {

struct SentTo {
    std::string id; // of the share, at the service
    std::string to, toName, at;
    std::string by; // the account that shared it; earlier versions did not keep it
    RECORD(SentTo, DEFAULTED(id), to, DEFAULTED(toName), at, DEFAULTED(by))
};

struct SentBy {
    std::string from, fromName, at;
    RECORD(SentBy, from, DEFAULTED(fromName), at)
};

struct VaultEntry {
    std::string id, title, username;
    Secret password;
    std::string url;
    Secret notes;
    std::string folder;
    bool favorite = false;
    Secret totp; // a two-factor key or an "otpauth:" address; empty for none
    std::string createdAt, updatedAt, passwordChangedAt;
    std::vector<SentTo> sharedWith;
    std::optional<SentBy> sharedFrom;
    RECORD_CITED(VaultEntry, "Entry", id, title, username, password, url, notes, folder, favorite, totp,
                 createdAt, updatedAt, passwordChangedAt, DEFAULTED(sharedWith), DEFAULTED(sharedFrom))
};

// What is sealed in the vault's file.
struct VaultData {
    std::vector<VaultEntry> entries;
    std::uint32_t autoLockMinutes = 5; // 0: never
    bool phoneCopy = false;
    RECORD(VaultData, DEFAULTED(entries), DEFAULTED(autoLockMinutes), DEFAULTED(phoneCopy))
};

// An entry as the user edits it.
struct EntryInput {
    std::string id; // empty for a new entry
    std::string title, username;
    Secret password;
    std::string url;
    Secret notes;
    std::string folder;
    bool favorite = false;
    Secret totp;
    RECORD(EntryInput, DEFAULTED(id), title, DEFAULTED(username), DEFAULTED(password), DEFAULTED(url),
           DEFAULTED(notes), DEFAULTED(folder), DEFAULTED(favorite), DEFAULTED(totp))
};

struct EntryRow {
    std::string id, title, username, url, folder;
    bool favorite = false, hasTotp = false;
    std::string updatedAt;
    std::vector<SentTo> sharedWith;
    std::optional<SentBy> sharedFrom;
    RECORD(EntryRow, id, title, username, url, folder, favorite, hasTotp, updatedAt, sharedWith, sharedFrom)
};

struct VaultStatus {
    bool exists = false, unlocked = false;
    std::uint64_t entries = 0;
    std::uint32_t autoLockMinutes = 0;
    bool phoneCopy = false;
    RECORD(VaultStatus, exists, unlocked, entries, autoLockMinutes, phoneCopy)
};

// Identifiers of entries.
struct VaultAudit {
    std::vector<std::string> weak;
    std::vector<std::vector<std::string>> reused; // one list for each password
    std::vector<std::string> old, empty;
    RECORD(VaultAudit, weak, reused, old, empty)
};

struct TotpCode {
    std::string code;
    std::uint64_t remaining = 0; // seconds
    RECORD(TotpCode, code, remaining)
};

struct FillChoice {
    std::string id, title, username;
    RECORD(FillChoice, id, title, username)
};

struct FillCard {
    std::string launcher; // whose sign-in window is to be filled
    bool web = false, locked = false;
    std::vector<FillChoice> choices;
    RECORD(FillCard, launcher, web, locked, choices)
};

// ---- A login that one person sends to another ----

struct SharedEntry {
    std::string title, username;
    Secret password;
    std::string url;
    Secret notes, totp;
    RECORD(SharedEntry, title, DEFAULTED(username), DEFAULTED(password), DEFAULTED(url), DEFAULTED(notes),
           DEFAULTED(totp))
};

// What is sealed in a share's envelope.
struct ShareBody {
    std::string kind = "pexlo-vault-share-v1";
    std::string from, to; // user names
    std::string at;
    SharedEntry entry;
    RECORD(ShareBody, kind, from, to, at, entry)
};

struct SharePerson {
    std::string username;
    std::optional<std::string> displayName;
    RECORD(SharePerson, username, DEFAULTED(displayName))
};

struct IncomingShare {
    std::string id;
    SharePerson from;
    std::string createdAt, expiresAt;
    std::string envelope; // base64
    RECORD(IncomingShare, id, from, createdAt, expiresAt, envelope)
};

struct OutgoingShare {
    std::string id;
    SharePerson to;
    std::string createdAt, expiresAt;
    RECORD(OutgoingShare, id, to, createdAt, expiresAt)
};

// As the service lists them.
struct SharesList {
    std::vector<IncomingShare> incoming;
    std::vector<OutgoingShare> outgoing;
    RECORD(SharesList, DEFAULTED(incoming), DEFAULTED(outgoing))
};

struct IncomingShareRow {
    std::string id, from, fromName, createdAt, expiresAt, title, username, url;
    bool hasPassword = false, hasTotp = false, verified = false;
    std::optional<std::string> problem; // why it cannot be accepted
    RECORD(IncomingShareRow, id, from, fromName, createdAt, expiresAt, title, username, url, hasPassword,
           hasTotp, verified, problem)
};

struct OutgoingShareRow {
    std::string id, to, toName, createdAt, expiresAt;
    RECORD(OutgoingShareRow, id, to, toName, createdAt, expiresAt)
};

// As the page lists them.
struct SharesView {
    std::vector<IncomingShareRow> incoming;
    std::vector<OutgoingShareRow> outgoing;
    RECORD(SharesView, incoming, outgoing)
};

namespace events {
inline constexpr Event<> vault_locked{"vault:locked"};
}

}
