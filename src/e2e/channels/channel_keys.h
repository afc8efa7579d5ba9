// The keys of communities' channels. The service keeps them only wrapped, one envelope a member and epoch;
// whoever holds a key wraps it for those who lack it, and makes the next one when somebody has left.
#pragma once

#include "e2e/state.h"

namespace pexlo {

// Returns at once; empty for a channel that was never synced.
ChannelKeyEntry cached_channel_keys(Core& core, const std::string& channel);
Result<GroupSync> sync_channel_keys(Core& core, const std::string& channel);
// Keys that were unproved until they opened what somebody had written with them.
void accept_channel_keys(const Stay& stay, const std::string& channel, KeysByEpoch proved);
// The key to seal with.
Result<ChannelEpoch> current_channel_key(Core& core, const std::string& channel);

// The service has the keys wrapped for the account's present identity. When another one takes its place,
// first all that the present one opens is fetched, then it is wrapped for the next and kept in the store, and
// once that is the account's, the service gets it. Nothing may be replaced after a fetch that failed.
Result<> fetch_all_channel_keys(const Stay& stay, const OwnIdentity& present);
Result<> keep_channel_keys_for(const Stay& stay, const OwnIdentity& next);
void hand_in_kept_channel_keys(const Stay& stay);

}
