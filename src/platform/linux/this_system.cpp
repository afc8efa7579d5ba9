#include "platform/folders.h"
#include "platform/linux/services.h"

namespace pexlo {

Platform this_system()
{
    Platform system;
    system.folders = linux_folders();
    system.secrets = linux_secret_store(system.folders->data());
    return system;
}

}
