// The Linux side of each service.
#pragma once

#include <memory>

#include "platform/platform.h"

namespace pexlo {

std::shared_ptr<Folders> linux_folders();
std::shared_ptr<Opener> linux_opener();

}
