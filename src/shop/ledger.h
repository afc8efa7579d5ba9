// What the shop remembers, in its own folder: the state, and the manifest of each installed game.
#pragma once

#include <functional>
#include <mutex>

#include "base/files.h"
#include "records/shop.h"

namespace pexlo {

class ShopLedger {
public:
    explicit ShopLedger(Path data_folder) : data_folder_(std::move(data_folder)) {}

    ShopState state() const; // empty when there is none that reads
    Result<> change(const std::function<void(ShopState&)>& change);

    Path folder() const;
    Path manifest_file(const std::string& app) const { return folder() / (app + ".manifest"); }
    // None unless it passes the checks that it passed when it came.
    std::optional<BuildManifest> manifest(const std::string& app) const;

    std::mutex swapping; // one game's folders change at a time

private:
    const Path data_folder_;
    std::mutex changing_;
};

std::unexpected<Error> ledger_not_saved();

}
