// The add-ons on this PC. Several features are there only while theirs is installed, and ask here first.
#pragma once

#include <atomic>
#include <map>
#include <string>
#include <string_view>

#include "base/files.h"
#include "base/guarded.h"
#include "core/core.h"
#include "records/modules.h"

namespace pexlo {

class Commands;
struct SchemeContent;
struct SchemeRequest;

class Modules {
public:
    using Installed = std::map<std::string, InstalledModule>;

    // Reads the folder's "installed.json".
    explicit Modules(const Path& folder);

    bool is_installed(std::string_view id) const;
    // rejected(404) while it is missing: how a feature's commands begin.
    Result<> require(std::string_view id) const;
    Installed snapshot() const { return installed_.copy(); }

    // With its id: one was installed, replaced or removed. `is_installed` says which.
    Signal<std::string_view> changed;

    // Keeps a package that was checked. A failure leaves what was installed.
    Result<> keep(const std::string& id, InstalledModule facts, std::string_view package);
    // Its package and its entry go; its data stays.
    Result<> remove(const std::string& id);
    // Removes those that came from the staff's catalogue and are not among these. True when there was one.
    bool prune(const std::vector<std::string>& allowed);
    // One file of an installed package.
    std::optional<std::string> file(const std::string& id, const std::string& name);

    // What is done once in a run.
    std::atomic<bool> staff_checked = false, account_told = false;

private:
    // A package's files, in base64. What was handed out is not kept: a page asks for each once.
    using OpenPackage = std::map<std::string, std::optional<std::string>>;

    Path package_file(const std::string& id) const { return folder_ / (id + ".pmod"); }
    OpenPackage open_package(const std::string& id) const;

    const Path folder_;
    std::mutex writing_; // one change of the folder at a time; whoever only asks does not wait for the disk
    Guarded<Installed> installed_;
    // Held while a package is read, so that a page's requests for its files read it once.
    Guarded<std::map<std::string, OpenPackage>> open_packages_;
};

// 2 to 24 lower-case letters and digits, a letter first.
bool is_module_id(std::string_view text);

void make_modules(Core& core);
void add_module_commands(Commands& commands);
// "/ID/NAME" is the file of that name in the installed package.
std::optional<SchemeContent> serve_module_scheme(Core& core, const SchemeRequest& request);

}
