// The social commands, by what they are about.
#pragma once

#include "core/commands.h"

namespace pexlo {

// Declares one registration function per subject, each taking a Commands object by reference, so
// that a caller can gather them in one.
void add_people_commands(Commands& commands);
void add_notification_commands(Commands& commands);
void add_account_commands(Commands& commands);
void add_message_commands(Commands& commands);
void add_chat_commands(Commands& commands);
void add_file_commands(Commands& commands);
void add_community_commands(Commands& commands);
void add_staff_commands(Commands& commands);

}
