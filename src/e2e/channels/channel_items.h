// Opening what a channel's page hands in. Whatever fails costs its own row only.
#pragma once

#include "e2e/e2e.h"

namespace pexlo {

std::vector<OpenedMessage> open_channel_documents(Core& core, const std::string& channel,
                                                  const std::vector<ToOpen>& items);

}
