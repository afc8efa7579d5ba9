// Add-ons: on offer, packed, installed.
#pragma once

#include "base/event.h"

namespace pexlo {

struct CatalogEntry {
    std::string id, name, description, version;
    std::string minApp; // the oldest Pexlo that can run it; empty: any
    std::uint64_t size = 0;
    std::string sha256, icon;
    std::vector<std::string> needs;
    std::string file, signature;
    bool staff = false; // from the staff's catalogue; set by whoever reads that, never part of the JSON
    RECORD(CatalogEntry, id, name, description, version, DEFAULTED(minApp), size, sha256, DEFAULTED(icon),
           DEFAULTED(needs), file, signature)
};

struct ModuleCatalog {
    std::vector<CatalogEntry> modules;
    RECORD_CITED(ModuleCatalog, "Catalog", DEFAULTED(modules))
};

struct ModulePackage {
    std::uint32_t format = 0;
    std::string id, version, name, icon, minApp;
    std::vector<std::string> needs;
    std::map<std::string, std::string> files; // name and content, in base64
    RECORD_CITED(ModulePackage, "Package", format, id, version, name, DEFAULTED(icon), DEFAULTED(minApp),
                 DEFAULTED(needs), files)
};

// The file "installed.json" is a std::map of these by module identifier.
struct InstalledModule {
    std::string version, name, icon;
    std::vector<std::string> needs;
    std::string installedAt;
    bool staff = false;
    RECORD_CITED(InstalledModule, "Installed", version, name, icon, DEFAULTED(needs), installedAt,
                 DEFAULTED(staff))
};

struct ModuleView {
    std::string id, name, description, icon, version;
    std::optional<std::string> installed;
    bool update = false;
    std::uint64_t size = 0;
    bool compatible = false;
    std::vector<std::string> needs;
    bool elsewhere = false;
    RECORD(ModuleView, id, name, description, icon, version, installed, update, size, compatible, needs,
           elsewhere)
};

// The add-ons that are turned on for the account.
struct AccountModule {
    std::string id;
    RECORD_CITED(AccountModule, "Entry", id)
};

struct AccountModules {
    std::vector<AccountModule> modules;
    RECORD_CITED(AccountModules, "Answer", DEFAULTED(modules))
};

struct ModuleProgress {
    std::string id;
    std::uint64_t received = 0, total = 0; // bytes
    RECORD(ModuleProgress, id, received, total)
};

namespace events {
inline constexpr Event<> modules_changed{"modules:changed"};
inline constexpr Event<ModuleProgress> module_progress{"module:progress"};
}

}
