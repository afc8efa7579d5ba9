// The program's history: its games, the sessions played, and a few lasting values of other features, in one
// database. Every operation is whole in itself and may be called from any thread.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/guarded.h"
#include "library/database.h"

namespace pexlo {

class Store {
public:
    explicit Store(Database database) : database_(std::move(database)) {}
    static Result<std::shared_ptr<Store>> open(const Path& path);

    // Lasting values by name: "settings", "profile", "e2e.pin.somebody". A value that does not read is none.
    std::optional<std::string> kv_get(std::string_view key);
    Result<> kv_set(std::string_view key, std::string_view value);
    std::vector<std::pair<std::string, std::string>> kv_prefix(std::string_view prefix);
    Result<> kv_delete_prefix(std::string_view prefix); // a whole key is a prefix too

    // Everything of the account; only the settings stay.
    Result<> wipe_account_data();

private:
    Guarded<Database> database_;
};

}
