/*
 * Starts one job that waits eight seconds and then for a sign-in, reads the profile and, only if
 * that works, announces it and reports the library.
 */
#include "connection/upkeep.h"

#include "connection/account.h"
#include "connection/connection.h"
#include "connection/library_sync.h"

namespace pexlo {

namespace {

void refresh_profile(Core& core)
{
    if (!core.clock->wait(Seconds(8)) || !core.connection->account->await_signed_in())
        return;
    if (!core.connection->account->read_profile())
        return;
    core.emit(events::app_changed);
    core.connection->library->report();
}

}

void begin_upkeep(Core& core)
{
    core.run([&core] { refresh_profile(core); });
}

}
