#include "library/launchers/readers.h"

#include "base/text.h"

namespace pexlo {

std::optional<SoftwareKey> SoftwareKey::open(const Platform& system, std::string_view path)
{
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
    return trimmed.empty() ? std::nullopt : std::optional(std::string(trimmed));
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
    auto name = path.substr(path.find_last_of("/\\") + 1);
    return name.empty() ? std::vector<std::string>() : std::vector{ascii_lower(name)};
}

}
