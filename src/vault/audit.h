#pragma once

#include "records/vault.h"

namespace pexlo {

// Which passwords are weak, used twice, older than a year, or missing.
VaultAudit audit(const std::vector<VaultEntry>& entries, std::int64_t unix_seconds);

}
