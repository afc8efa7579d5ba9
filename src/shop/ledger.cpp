/*
 * Keeps the shop's records as files and reads them anew at each call, so a state once returned
 * does not follow later changes. A manifest is checked again whenever it is read, and a damaged
 * one counts as none.
 */
#include "shop/ledger.h"

#include "base/kept_record.h"
#include "library/library.h"
#include "shop/release.h"

namespace pexlo {

ShopState ShopLedger::state() const
{
    return read_shop_state(data_folder_);
}

Result<> ShopLedger::change(const std::function<void(ShopState&)>& change)
{
    // The lock spans reading, changing and saving, so that two changes cannot overwrite each
    // other. The callback must not call change itself, as the mutex would block it.
    std::scoped_lock lock(changing_);
    auto file = shop_state_file(data_folder_);
    auto before = load_record<ShopState>(file), state = before;
    change(state);
    if (state != before && !save_record(file, state, JsonWriter::Layout::Indented))
        return ledger_not_saved();
    return {};
}

Path ShopLedger::folder() const
{
    return shop_state_file(data_folder_).parent_path();
}

std::optional<BuildManifest> ShopLedger::manifest(const std::string& app) const
{
    auto manifest = from_json<BuildManifest>(read_file(manifest_file(app)).value_or(""));
    if (!manifest || !check_manifest(*manifest))
        return std::nullopt;
    return *std::move(manifest);
}

std::unexpected<Error> ledger_not_saved()
{
    return said("Pexlo could not save what it installed.");
}

}
