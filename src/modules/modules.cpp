/*
 * Keeps the installed add-ons as a registry and one package file each, with a copy of the registry
 * in memory that answers all questions. `keep` and `remove` change the disk first, then the
 * memory, and send `changed` last. Pages get their files through `serve_module_scheme` and `file`,
 * which holds opened packages in memory. `make_modules` has to run before anything uses
 * `core.modules`.
 */
#include "modules/modules.h"

#include <algorithm>

#include "base/file_replacement.h"
#include "base/kept_record.h"
#include "base/text.h"
#include "shell/shell.h"

namespace pexlo {

namespace {

constexpr auto registry_name = "installed.json";

}

Modules::Modules(const Path& folder)
    : folder_(folder), installed_(load_record<Installed>(folder / registry_name))
{}

bool Modules::is_installed(std::string_view id) const
{
    return installed_.copy().contains(std::string(id));
}

Result<> Modules::require(std::string_view id) const
{
    // Two are part of the program itself.
    if (id == "achievements" || id == "wishlist" || is_installed(id))
        return {};
    return rejected(404);
}

Result<> Modules::keep(const std::string& id, InstalledModule facts, std::string_view package)
{
    {
        std::scoped_lock lock(writing_);
        auto installed = snapshot();
        installed[id] = std::move(facts);
        // Both are written before either takes its place: a disk that fills up meanwhile changes nothing.
        FileReplacement new_package(package_file(id)), new_registry(folder_ / registry_name);
        // TRY leaves the function on a failure, before the copy in memory has changed.
        TRY(new_package.append(package));
        TRY(new_registry.append(to_json(installed, JsonWriter::Layout::Indented)));
        TRY(new_package.finish());
        TRY(new_registry.finish());
        installed_.set(std::move(installed));
        // Otherwise pages would go on getting files of the version that was just replaced.
        open_packages_.lock()->erase(id);
    }
    // Sent after the lock is released, so a listener may itself call `keep` or `remove`;
    // `writing_` cannot be locked twice by one thread.
    changed.emit(id);
    return {};
}

Result<> Modules::remove(const std::string& id)
{
    {
        std::scoped_lock lock(writing_);
        auto installed = snapshot();
        // An unknown id counts as success, without a write or a signal.
        if (!installed.erase(id))
            return {};
        // The registry goes first: if it cannot be saved, the add-on stays installed with its
        // package. A package file that cannot be deleted is no failure, since without its entry
        // `file` does not serve it.
        TRY(save_record(folder_ / registry_name, installed, JsonWriter::Layout::Indented));
        installed_.set(std::move(installed));
        std::error_code failed;
        if (is_module_id(id)) // The registry is a file that anybody may have edited.
            std::filesystem::remove(package_file(id), failed);
        open_packages_.lock()->erase(id);
    }
    changed.emit(id);
    return {};
}

bool Modules::prune(const std::vector<std::string>& allowed)
{
    bool removed = false;
    // Walks over a copy, so `remove` may change the registry meanwhile. With an empty `allowed`
    // all of the staff's go.
    for (const auto& [id, facts] : snapshot())
        if (facts.staff && std::ranges::find(allowed, id) == allowed.end() && remove(id))
            removed = true;
    return removed;
}

std::optional<std::string> Modules::file(const std::string& id, const std::string& name)
{
    // The id becomes part of a path below, and `[]` would add an entry for any id that got past
    // here.
    if (!is_module_id(id) || !is_installed(id))
        return std::nullopt;
    auto packages = open_packages_.lock();
    auto& package = (*packages)[id];
    // Reads the package if none is open or if this file was already handed out, as when a page is
    // loaded a second time. That brings back all its files, not just this one.
    if (package.empty() || (package.contains(name) && !package[name]))
        package = open_package(id);
    auto file = package.find(name);
    if (file == package.end())
        return std::nullopt;
    // The empty value left behind marks the file as handed out and lets go of its text.
    return base64_decode(std::exchange(file->second, std::nullopt).value_or(""));
}

Modules::OpenPackage Modules::open_package(const std::string& id) const
{
    auto package = from_json<ModulePackage>(read_file(package_file(id)).value_or(""));
    // With an empty package `file` finds no name and tries the disk again at the next request.
    if (!package)
        return {};
    return {std::make_move_iterator(package->files.begin()), std::make_move_iterator(package->files.end())};
}

// "a1" passes; "a", "1a" and "Vault" do not. As no dot or slash gets through, an id can stand in a
// file name. The length is checked before the first letter is looked at, which an empty text does
// not have.
bool is_module_id(std::string_view text)
{
    auto letter = [](char c) { return c >= 'a' && c <= 'z'; };
    return text.size() >= 2 && text.size() <= 24 && letter(text[0]) &&
           std::ranges::all_of(text, [&](char c) { return letter(c) || (c >= '0' && c <= '9'); });
}

void make_modules(Core& core)
{
    core.modules = std::make_shared<Modules>(core.data_folder / "modules");
    // Nothing is allowed once the account is gone, so every staff add-on is removed. Pages hear of
    // it only if there was one.
    core.signed_out.listen([&core] {
        if (core.modules->prune({}))
            core.emit(events::modules_changed);
    });
}

std::optional<SchemeContent> serve_module_scheme(Core& core, const SchemeRequest& request)
{
    // Starts behind the leading slash. In "/vault/index.js" it finds 6, which gives the id "vault"
    // and the name "index.js"; further slashes would stay in the name.
    auto slash = request.path.find('/', 1);
    if (slash == request.path.npos)
        return std::nullopt;
    auto name = request.path.substr(slash + 1);
    auto content = core.modules->file(request.path.substr(1, slash - 1), name);
    if (!content)
        return std::nullopt;
    // The content policy lets pages take scripts and styles from here, and nothing else.
    auto type = name.ends_with(".js")    ? "text/javascript"
                : name.ends_with(".css") ? "text/css"
                                         : "application/octet-stream";
    return SchemeContent{.type = type, .bytes = *std::move(content)};
}

}
