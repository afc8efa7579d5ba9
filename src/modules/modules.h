// The add-ons on this PC. Several features are there only while theirs is installed, and ask here first.
#pragma once

#include <map>
#include <string>
#include <string_view>

#include "base/files.h"
#include "base/guarded.h"
#include "core/core.h"
#include "records/modules.h"

namespace pexlo {

class Modules {
public:
    using Installed = std::map<std::string, InstalledModule>;

    // Reads the folder's "installed.json". One that does not read counts as empty.
    explicit Modules(const Path& folder);

    bool is_installed(std::string_view id) const;
    // rejected(404) while it is missing: how a feature's commands begin.
    Result<> require(std::string_view id) const;
    Installed snapshot() const { return installed_.copy(); }

private:
    Guarded<Installed> installed_;
};

void make_modules(Core& core);

}
