#pragma once

#include <memory>

#include "platform/platform.h"

namespace pexlo {

std::shared_ptr<Installation> linux_installation(const Folders& folders, std::shared_ptr<Children> children);

}
