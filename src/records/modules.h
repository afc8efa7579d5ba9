#pragma once

#include "base/record.h"

namespace pexlo {

struct ModInstalled {
    std::string version, name, icon;
    std::vector<std::string> needs;
    std::string installedAt;
    bool staff = false;
    RECORD(ModInstalled, version, name, icon, DEFAULTED(needs), installedAt, DEFAULTED(staff))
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

struct ModuleCatalogEntry {
    std::string id, name, description, version, minApp;
    std::uint64_t size = 0;
    std::string sha256, icon;
    std::vector<std::string> needs;
    std::string file, signature;
    RECORD_CITED(ModuleCatalogEntry, "CatalogEntry", id, name, description, version, DEFAULTED(minApp), size,
                 sha256, DEFAULTED(icon), DEFAULTED(needs), file, signature)
};

struct ModuleCatalog {
    std::vector<ModuleCatalogEntry> modules;
    RECORD_CITED(ModuleCatalog, "Catalog", DEFAULTED(modules))
};

struct ModulePackage {
    std::uint32_t format = 0;
    std::string id, version, name, icon, minApp;
    std::vector<std::string> needs;
    std::map<std::string, std::string> files;
    RECORD_CITED(ModulePackage, "Package", format, id, version, name, DEFAULTED(icon), DEFAULTED(minApp),
                 DEFAULTED(needs), files)
};

struct ModuleEntry {
    std::string id;
    RECORD(ModuleEntry, id)
};

struct TurnedOnModules {
    std::vector<VaultEntry> modules;
    RECORD_CITED(TurnedOnModules, "Answer", DEFAULTED(modules))
};
}
