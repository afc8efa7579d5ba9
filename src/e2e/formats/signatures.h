// Short texts that are signed and not sealed: the offers and answers of calls, and the phone's requests. The
// signature covers what the text is for and between whom it goes.
#pragma once

#include "e2e/formats/peer.h"

namespace pexlo {

bool is_sealed_signal_kind(std::string_view kind); // "offer", "answer"

// Each gives the JSON text of a SignedText.
std::string sign_call_signal(const OwnIdentity& identity, const PeerKeys& to, std::string_view call_id,
                             std::string_view kind, std::string_view payload);
std::string sign_voice_signal(const OwnIdentity& identity, const PeerKeys& to, std::string_view channel,
                              std::string_view kind, std::string_view payload);

// None: drop it. An unsigned payload passes unless the sender is verified and unchanged; a signed one passes
// unchecked where `identity` or `from` is null.
std::optional<CallSignal> open_call_signal_payload(CallSignal signal, const OwnIdentity* identity,
                                                   const PeerKeys* from);
std::optional<std::string> open_voice_signal(const OwnIdentity* identity, const PeerKeys* from,
                                             std::string_view channel, std::string_view kind,
                                             std::string_view text);

// The request itself, when it was signed with this account's own key.
std::optional<std::string> verify_remote_request(const OwnIdentity& identity, std::string_view text);

}
