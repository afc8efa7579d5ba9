// End-to-end encryption: the account's keys, other people's, and whatever is sealed and opened with them.
// docs/encryption.md says what it protects against.
//
// What takes a Core may wait for the service or the keyring, unless it says otherwise: never call it on the
// window thread. The formats that this header brings along are plain functions without state. Tests of other
// features get keys from e2e/fake/fake_keys.h.
#pragma once

#include "core/commands.h"
#include "e2e/formats/channel.h"
#include "e2e/formats/direct.h"
#include "e2e/formats/identity.h"
#include "e2e/formats/peer.h"
#include "e2e/formats/sealed_file.h"
#include "e2e/formats/signatures.h"
#include "qr/link_code.h"

namespace pexlo {

// ---- This account's keys ----

// Null while this PC has none. Returns at once.
Identity loaded_e2e_identity(Core& core);
// Loads the keys, or makes and publishes them when the account has none yet.
E2eStatus setup_e2e_keys(Core& core);
// Whether the last set-up failed for want of the service alone. A keyring is not tried again unasked: it may
// want its password each time.
bool e2e_setup_awaits_service(Core& core);
// The keys, set up if need be; else a sentence that says why there are none.
Result<Identity> ensure_e2e_keys(Core& core);
// The same to seal or sign with. Another device may have made newer ones, so the service is asked whether
// these are still the account's, at most once a minute. If not, this PC goes without keys until it gets
// those.
Result<Identity> confirmed_e2e_keys(Core& core);
// For when something is sealed for, or signed with, other keys of this account: looks in the same way. True
// when this PC has no keys any more.
bool gives_way_to_newer_keys(Core& core);

// ---- Other people's keys ----

enum class KeyLookup {
    Recent, // an answer of the last five minutes will do
    Fresh,  // the service is asked
};

// To say in a signature for whom it is.
std::optional<PeerKeys> fetch_peer_keys(Core& core, std::string_view username);
// Before something is sealed for somebody: refuses keys that are missing, or changed and not yet accepted.
Result<PeerKeys> require_friend_keys(Core& core, std::string_view username);

// Whose signature counts on what these people wrote, said or shared:
//
//     Signers signers(core, {from});
//     do
//         if (auto opened = open_it(signers.of(from)))
//             return opened;
//     while (signers.renewed(from));
class Signers {
public:
    // Whose keys count while the service gives no answer.
    enum class Unanswered { OnlyVerified, AllKnown };

    // One request for all.
    Signers(Core& core, std::vector<std::string> usernames, Unanswered unanswered = Unanswered::OnlyVerified);

    // Null: their keys cannot be had. Where the service names none for somebody whom the user has verified,
    // the accepted ones count: else it could switch the check off by saying nothing.
    const PeerKeys* of(std::string_view username) const;
    // When something did not fit: asks the service anew, once for all of them. True when that person has
    // other keys now than `of` gave until then.
    bool renewed(std::string_view username);
    // False: whoever is missing may well have keys, and those of others may be out of date.
    bool answered() const { return answered_; }

private:
    void fetch(KeyLookup lookup);

    Core& core_;
    const std::vector<std::string> usernames_;
    const Unanswered unanswered_;
    std::map<std::string, PeerKeys> keys_; // by user name in lower case
    bool newest_ = false;                  // the service was asked for every one of them
    bool answered_ = false;
};

// ---- Direct messages ----

struct MessageToSeal {
    std::string to, text, reference;
    std::vector<std::string> files; // as upload_sealed_chat_file named them
    std::optional<std::string> game, reply_to;
};

// Gives the message as the service keeps it, opened.
Result<ChatMessage> seal_and_send_message(Core& core, const MessageToSeal& message);
// These set `plain`, open what is sealed, fetch the games' cards and keep the files' keys. A message that
// does not open comes back `locked`.
//
// In the conversation with `username` nobody else's keys count, whatever the rows say of whose they are.
std::vector<ChatMessage> open_messages(Core& core, const std::string& username,
                                       std::vector<ChatMessage> messages);
ChatMessage open_one_message(Core& core, const std::string& username, ChatMessage message);
// The last message of each chat.
std::vector<ChatSummary> open_chats(Core& core, std::vector<ChatSummary> chats);
// What has just come, from anybody: each row is for the conversation that it names.
std::vector<ChatMessage> open_new_messages(Core& core, std::vector<ChatMessage> messages);

// ---- Files ----

// Checks, seals and uploads it, and keeps its key for the message.
Result<ChatFile> upload_sealed_chat_file(Core& core, std::string file_name, Bytes content);
// Downloads and opens it; one that was sent unsealed comes as it is. `limit` is for the opened bytes.
Result<Bytes> open_chat_file(Core& core, std::string_view id, std::size_t limit);
// The second half of that, for a file from elsewhere.
Result<Bytes> open_downloaded_file(Core& core, std::string_view id, Bytes downloaded);
// The keys that came for a file, the likeliest first (`box_record`). None: it was not sealed. Both return at
// once.
std::optional<FileEntry> load_sealed_file_record(Core& core, std::string_view id);
void update_sealed_file_record(Core& core, std::string_view id, const FileCandidate& that_opened_it);
void purge_old_sealed_file_records(Core& core);

// ---- Channels of communities ----

// One row for each item, in their order; fetches the channel's key when an item needs one that is not here.
std::vector<OpenedMessage> open_channel_items(Core& core, const std::string& channel, std::string_view kind,
                                              const std::vector<ToOpen>& items);

// ---- Handing the keys from device to device ----

// The link through which the phone that approves this PC hands over the account's keys.
struct PhoneLink {
    std::string id;
    Secret secret; // for asking the service about the link
    LinkKeys keys;
};

// Both return at once and go on beside the caller.
void take_keys_after_pairing(Core& core, PhoneLink link);
// Looks whether another device of the account asks for the keys, and if so asks the user.
void link_poll_announced(Core& core);

void make_e2e(Core& core);
void add_e2e_commands(Commands& commands);

}
