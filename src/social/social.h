// People: their pages, what they did, messages with them, their communities, what the bell tells, and the
// account itself.
#pragma once

#include "core/commands.h"
#include "shell/shell.h"

namespace pexlo {

void make_social(Core& core);
void add_social_commands(Commands& commands);

// "pexlo-cfile": a file of a channel by its id, opened where it was sealed.
std::optional<SchemeContent> serve_community_file(Core& core, const SchemeRequest& request);

}
