// Logins that people give each other. The service holds them sealed, and only until they are taken.
#pragma once

#include "core/core.h"
#include "records/vault.h"

namespace pexlo {

// A share that does not open says why in its row.
Result<SharesView> list_shares(Core& core);
Result<> send_share(Core& core, std::string_view entry_id, std::string_view username,
                    std::string_view shown_name);
Result<std::string> accept_share(Core& core, std::string_view share_id); // gives the new entry's id
Result<> forget_share(Core& core, std::string_view share_id);

}
