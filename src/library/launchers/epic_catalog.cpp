#include "library/launchers/epic_catalog.h"

#include <algorithm>

#include "base/text.h"
#include "library/launchers/readers.h"
#include "platform/pc_files.h"
#include "platform/pc_path.h"

namespace pexlo {

namespace {

constexpr std::size_t largest_cache = 64u << 20;
constexpr std::size_t longest_address = 500;

const json& member(const json& value, std::string_view key)
{
    static const json none;
    auto found = value.is_object() ? value.find(key) : value.end();
    return found == value.end() ? none : *found;
}

bool has_value(const json& attributes, std::string_view key, std::string_view value)
{
    auto text = json_get_str(member(attributes, key), "value");
    return text && ascii_lower(*text) == value;
}

bool is_game(const json& item)
{
    // Games of other launchers, which the store only sells.
    const auto& attributes = member(item, "customAttributes");
    if (has_value(attributes, "ThirdPartyManagedApp", "the ea app") ||
        has_value(attributes, "partnerLinkType", "ubisoft"))
        return false;

    std::vector<std::string> paths;
    if (const auto& categories = member(item, "categories"); categories.is_array())
        for (const auto& category : categories)
            if (auto path = json_get_str(category, "path"))
                paths.push_back(std::move(*path));
    auto in = [&](std::string_view category) {
        return std::ranges::any_of(paths, [&](std::string_view path) {
            return path.starts_with(category) &&
                   (path.size() == category.size() || path[category.size()] == '/');
        });
    };
    bool is_addition = json_get_str(member(item, "mainGameItem"), "id").has_value();
    bool runs_alone = std::ranges::find(paths, "addons/launchable") != paths.end();
    return in("applications") && (!is_addition || runs_alone) && !in("digitalextras") && !in("plugins");
}

std::optional<std::string> cover(const json& item)
{
    const auto& images = member(item, "keyImages");
    if (!images.is_array())
        return std::nullopt;
    for (std::string_view kind : {"DieselGameBoxTall", "OfferImageTall", "DieselStoreFrontTall", "Thumbnail"})
        for (const auto& image : images)
            if (json_get_str(image, "type") == kind)
                if (auto url = json_get_str(image, "url")) {
                    bool fits =
                        url->size() <= longest_address && url->starts_with("https://") &&
                        std::ranges::all_of(*url, [](char byte) { return byte > ' ' && byte < '\x7f'; });
                    return fits ? url : std::nullopt;
                }
    return std::nullopt;
}

}

std::optional<std::string> json_get_str(const json& value, std::string_view key)
{
    const auto& text = member(value, key);
    auto trimmed = text.is_string() ? trim(text.get_ref<const std::string&>()) : std::string_view();
    return trimmed.empty() ? std::nullopt : std::optional(std::string(trimmed));
}

std::optional<EpicCatalogItem> parse_epic_catalog_item(const json& item)
{
    auto title = json_get_str(item, "title");
    if (!title)
        return std::nullopt;
    return EpicCatalogItem{std::move(*title), cover(item), is_game(item)};
}

std::optional<std::string> read_epic_catcache(const Platform& system)
{
    return read_file(*system.drives,
                     join(program_data_dir, "Epic\\EpicGamesLauncher\\Data\\Catalog\\catcache.bin"),
                     largest_cache);
}

EpicCatalogMaps epic_catalog_app_ids(std::string_view cache)
{
    std::string encoded(cache);
    std::erase_if(encoded,
                  [](char byte) { return byte == ' ' || (byte >= '\t' && byte <= '\r' && byte != '\v'); });
    EpicCatalogMaps maps;
    auto text = base64_decode(encoded);
    auto items = text ? read_json(*text) : json();
    if (!items.is_array())
        return maps;
    for (const auto& item : items) {
        auto parsed = parse_epic_catalog_item(item);
        if (!parsed)
            continue;
        if (auto id = json_get_str(item, "id"))
            maps.by_id.insert_or_assign(*id, *parsed);
        if (const auto& releases = member(item, "releaseInfo"); releases.is_array())
            for (const auto& release : releases)
                if (auto app = json_get_str(release, "appId"))
                    maps.by_app.insert_or_assign(*app, *parsed);
    }
    return maps;
}

std::map<std::string, EpicCatalogItem> parse_epic_bulk_items(const json& answer)
{
    std::map<std::string, EpicCatalogItem> items;
    if (answer.is_object())
        for (const auto& [id, item] : answer.items())
            if (auto parsed = parse_epic_catalog_item(item))
                items.insert_or_assign(id, std::move(*parsed));
    return items;
}

}
