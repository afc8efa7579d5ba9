/*
 * Gives the launcher readers their common tools: registry keys below the machine's Software, the
 * files of one folder, and paths in a tidy form. A SoftwareKey settles on one view of the registry
 * when it is opened, and its subkeys stay in that view because they extend its path. What is
 * missing or blank gives an empty result, so callers need no error handling.
 */
#include "library/launchers/readers.h"

#include "base/files.h"
#include "base/text.h"
#include "platform/drives.h"

namespace pexlo {

std::optional<SoftwareKey> SoftwareKey::open(const Platform& system, std::string_view path)
{
    // The two views are not merged: with the key in both, what stands only below plain Software is
    // not seen.
    for (std::string_view view : {"Software\\Wow6432Node\\", "Software\\"}) {
        auto whole = std::string(view).append(path);
        if (system.registry->has_key(Registry::Root::LocalMachine, whole))
            return SoftwareKey(*system.registry, std::move(whole));
    }
    return std::nullopt;
}

std::string_view SoftwareKey::name() const
{
    return std::string_view(path_).substr(path_.rfind('\\') + 1);
}

std::vector<SoftwareKey> SoftwareKey::subkeys() const
{
    std::vector<SoftwareKey> keys;
    for (const auto& name : registry_->subkeys(Registry::Root::LocalMachine, path_))
        keys.push_back(SoftwareKey(*registry_, path_ + "\\" + name));
    return keys;
}

std::optional<std::string> SoftwareKey::text(std::string_view value) const
{
    auto text = registry_->text(Registry::Root::LocalMachine, path_, value);
    auto trimmed = text ? trim(*text) : std::string_view();
    // The trimmed text points into the local string, so a copy goes out.
    return trimmed.empty() ? std::nullopt : std::optional(std::string(trimmed));
}

void read_files_in(const Platform& system, std::string_view folder, bool (*is_wanted)(std::string_view name),
                   std::size_t limit, const std::function<void(std::string_view content)>& visit)
{
    // Found once: finding a file by its Windows path costs as much as reading it.
    auto native = system.drives->to_native(folder);
    std::error_code error;
    if (!native)
        return;
    // An error, at the start or midway, ends the loop; files visited until then still count.
    for (std::filesystem::directory_iterator entry(*native, error), end; !error && entry != end;
         entry.increment(error)) {
        std::string_view path = entry->path().native();
        if (is_wanted(path.substr(path.rfind('/') + 1)))
            if (auto content = read_file(entry->path(), limit))
                visit(*content);
    }
}

PcPath tidy_folder(std::string_view text)
{
    text = trim(text);
    while (text.ends_with('\\') || text.ends_with('/'))
        text.remove_suffix(1);
    return PcPath(text);
}

std::vector<std::string> exe_name_of(std::string_view path)
{
    // Without a slash npos + 1 wraps to 0, so a bare Game.exe is taken whole.
    auto name = path.substr(path.find_last_of("/\\") + 1);
    return name.empty() ? std::vector<std::string>() : std::vector{ascii_lower(name)};
}

}
