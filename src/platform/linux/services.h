// The Linux side of each service.
#pragma once

#include <memory>

#include "base/files.h"
#include "platform/platform.h"

namespace pexlo {

std::shared_ptr<Folders> linux_folders();
std::shared_ptr<Opener> linux_opener();
std::shared_ptr<SecretStore> linux_secret_store(const Path& folder); // of the program's own files

}
