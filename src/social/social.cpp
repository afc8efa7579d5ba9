/*
 * Creates the state that the social commands share and registers those commands. make_social fills
 * core.social and hooks three listeners: signing out clears what belonged to the account, removing
 * the community module ends do-not-disturb, and the ending of the program leaves a voice channel.
 * The staff commands read core.social, so make_social has to run before one of them is called. The
 * listeners hold core by reference, so it has to outlive them.
 */
#include "social/social.h"

#include "api/client.h"
#include "core/app_state.h"
#include "modules/modules.h"
#include "social/commands.h"
#include "social/state.h"
#include "windows/windows.h"

namespace pexlo {

void make_social(Core& core)
{
    core.social = std::make_shared<Social>();
    core.signed_out.listen([&core] {
        // Neither the staff pass nor do-not-disturb may carry over to whoever signs in next.
        core.social->staff_pass.lock()->change_to({});
        core.app->do_not_disturb = false;
    });
    // Nobody else could end it.
    core.modules->changed.listen([&core](std::string_view id) {
        // The event comes with the id of a module and does not tell what happened to it, so the
        // flag is cleared only if community is really gone.
        if (id == "community" && !core.modules->is_installed("community"))
            core.app->do_not_disturb = false;
    });
    // A page that is kept alive may sit in a voice channel, where the others would go on seeing it.
    core.ending.listen([&core] {
        // The outcome is ignored and the wait limited to three seconds, so a silent service cannot
        // hold up the ending for long.
        if (core.windows->main_kept_alive() && core.modules->is_installed("community"))
            (void)core.api->send({.unauthorized = Unauthorized::IsRejected,
                                  .method = "POST",
                                  .path = "/app/community/voice/leave",
                                  .time_out = Seconds(3)});
    });
}

void add_social_commands(Commands& commands)
{
    add_people_commands(commands);
    add_notification_commands(commands);
    add_account_commands(commands);
    add_message_commands(commands);
    add_chat_commands(commands);
    add_file_commands(commands);
    add_community_commands(commands);
    add_staff_commands(commands);
}

}
