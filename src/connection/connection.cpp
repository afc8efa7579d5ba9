#include "connection/connection.h"

namespace pexlo {

void make_connection(Core& core)
{
    core.connection = std::make_shared<Connection>();
}

void begin_connection(Core&) {}

void add_connection_commands(Commands&) {}

}
