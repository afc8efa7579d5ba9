#pragma once

#include "records/vault.h"

namespace pexlo {

// All logins in the clear, as other password managers and spreadsheets read them.
Secret export_csv(const std::vector<VaultEntry>& entries);

}
