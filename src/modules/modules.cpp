#include "modules/modules.h"

namespace pexlo {

Modules::Modules(const Path& folder)
{
    auto file = folder / "installed.json";
    auto text = read_file(file);
    if (!text)
        return;
    if (auto installed = from_json<Installed>(*text))
        installed_.set(std::move(*installed));
    else
        keep_as_bad(file);
}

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

void make_modules(Core& core)
{
    core.modules = std::make_shared<Modules>(core.data_folder / "modules");
}

}
