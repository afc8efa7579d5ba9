#include "social/social.h"

#include "social/commands.h"

namespace pexlo {

void add_social_commands(Commands& commands)
{
    add_people_commands(commands);
    add_notification_commands(commands);
    add_account_commands(commands);
}

}
