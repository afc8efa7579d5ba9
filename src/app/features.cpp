#include "app/features.h"

#include "api/client.h"
#include "app/commands.h"
#include "connection/connection.h"
#include "core/app_state.h"
#include "library/library.h"

namespace pexlo {

void add_commands(Commands& commands)
{
    add_app_commands(commands);
    add_library_commands(commands);
    add_connection_commands(commands);
}

Result<> start_features(Core& core)
{
    // First every feature's state, then what runs beside the windows: a loop may look at any of them.
    core.app = std::make_shared<AppState>();
    make_api(core);
    TRY(make_library(core));
    make_connection(core);

    begin_library(core);
    begin_connection(core);
    return {};
}

}
