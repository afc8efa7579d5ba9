#include "core/core.h"

#include "records/games.h"
#include "shell/shell.h"

namespace pexlo {

Core::Core(Shell& the_shell, Platform the_system, std::shared_ptr<Clock> the_clock, std::string the_version,
           Path the_data_folder)
    : shell(the_shell)
    , system(std::move(the_system))
    , clock(std::move(the_clock))
    , version(std::move(the_version))
    , data_folder(std::move(the_data_folder))
    , pages_(the_shell)
{}

Core::~Core()
{
    ending.emit();
    clock->stop();
    jobs_.await_idle();
}

Path Core::module_data_folder(std::string_view name) const
{
    return data_folder / "module-data" / name;
}

void Core::sign_out(SignOut who)
{
    signed_out.emit(who);
    // The pages now see a PC without an account.
    emit(events::app_changed);
    emit(events::library_changed);
}

}
