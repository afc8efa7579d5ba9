// What is written in a community's channel: sealed with the channel's key of one epoch, signed by its author,
// and bound to the channel and the kind of item.
#pragma once

#include "e2e/formats/direct.h"

namespace pexlo {

using ChannelKey = std::shared_ptr<const Secret>;
using KeysByEpoch = std::map<std::uint32_t, ChannelKey>;

struct ChannelEpoch {
    std::string channel;
    std::uint32_t epoch = 0;
    ChannelKey key;
};

struct ExpectedAuthor {
    UserId user_id;
    std::vector<Bytes> sign_keys;
};

bool is_group_kind(std::string_view kind);

// A message or a short item: "e2g1." and its envelope.
bool is_group_text(std::string_view body);
Result<std::string> seal_group_text(const OwnIdentity& author, const ChannelEpoch& place,
                                    std::string_view kind, std::string_view text);
std::optional<Bytes> decode_group_text(std::string_view text);
// None when it is no such envelope.
std::optional<std::uint32_t> group_message_epoch(std::string_view envelope);
// Without an author the signature is not looked at.
Opened<Bytes> open_group_blob(const KeysByEpoch& keys, const ExpectedAuthor* author, std::string_view kind,
                              std::string_view channel, std::string_view envelope);

// A page of up to a million bytes, in numbered parts.
Result<std::string> seal_group_doc(const OwnIdentity& author, const ChannelEpoch& place,
                                   std::string_view document);
// None when the text is no document at all.
std::optional<Opened<Bytes>> open_group_doc(const KeysByEpoch& keys, std::string_view channel,
                                            std::string_view text);

// The channel's key on its way to one member.
Result<std::string> wrap_channel_key(const OwnIdentity& sender, const UserId& member_id,
                                     std::string_view member_enc, const ChannelEpoch& place);
// Null when it does not open, or is the key of another channel or epoch.
ChannelKey open_wrapped_channel_key(const OwnIdentity& reader, const ExpectedAuthor& sender,
                                    std::string_view channel, const WrappedKey& wrapped);
// The same whoever wrapped it.
ChannelKey open_unproved_channel_key(const OwnIdentity& reader, std::string_view channel,
                                     const WrappedKey& wrapped);

// An opened text as one plain line, for a toast: mentions become "@name", "@role" and "#channel".
std::string escape_group_text(std::string_view text);

}
