/*
 * Opens the history's store in the data folder, then builds the library on it; when opening fails,
 * core keeps neither.
 */
#include "core/app_state.h"
#include "library/library.h"
#include "library/store.h"

namespace pexlo {

Result<> make_library(Core& core)
{
    auto store = Store::open(core.data_folder / "pexlo.db");
    if (!store)
        return said("Could not open the history: " + store.error().message());
    core.store = std::move(*store);
    core.library = std::make_shared<Library>(core);
    return {};
}

void begin_library(Core&) {}

void add_library_commands(Commands&) {}

}
