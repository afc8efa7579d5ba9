// The note that tells of a message while the person looks elsewhere.
#pragma once

#include "core/core.h"
#include "records/chat.h"

namespace pexlo {

// Of messages that came together, opened: one note at most, for the last that somebody else sent.
// `came_at`: unix seconds, by the service's clock.
void note_direct_messages(Core& core, const std::vector<ChatMessage>& messages, std::int64_t came_at);
// The same for the events of communities, which may be any JSON.
void note_community_events(Core& core, const std::vector<json>& events);

}
