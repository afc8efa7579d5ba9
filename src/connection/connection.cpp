#include "connection/connection.h"

namespace pexlo {

void make_connection(Core&) {}

void begin_connection(Core&) {}

void add_connection_commands(Commands&) {}

}
