// What the service offers, and what it knows of the account's add-ons.
#pragma once

#include "core/core.h"
#include "records/modules.h"

namespace pexlo {

// Everybody's entries, then the staff's. Staff add-ons that the account may no longer use are removed.
Result<std::vector<CatalogEntry>> fetch_module_catalog(Core& core);

// The staff's are none of the account's choices, and nobody learns who has a vault.
bool account_may_know(std::string_view id, bool staff);

void enable_for_account(Core& core, std::string_view id);

// Whether this program is at least as new as the entry asks.
bool is_compatible(const Core& core, const CatalogEntry& entry);

Result<std::vector<ModuleView>> module_catalog(Core& core);
std::vector<ModuleView> module_installed(Core& core);

}
