#include "library/library.h"

namespace pexlo {

Result<> make_library(Core&)
{
    return {};
}

void begin_library(Core&) {}

void add_library_commands(Commands&) {}

}
