// The keys of communities' channels. The service keeps them only wrapped, one envelope a member and epoch;
// whoever holds a key wraps it for those who lack it, and makes the next one when somebody has left.
#pragma once

#include "e2e/state.h"

namespace pexlo {

// Returns at once; empty for a channel that was never synced.
ChannelKeyEntry cached_channel_keys(Core& core, const std::string& channel);
Result<GroupSync> sync_channel_keys(Core& core, const std::string& channel);
// All that this PC holds a key of.
void sync_held_channels(const Stay& stay);
// The key to seal with.
Result<ChannelEpoch> current_channel_key(Core& core, const std::string& channel);

}
