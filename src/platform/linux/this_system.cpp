#include "platform/linux/services.h"

namespace pexlo {

Platform this_system()
{
    Platform system;
    system.folders = linux_folders();
    return system;
}

}
