// Items of the Epic Games store's catalogue, as its service and the launcher's cache describe them.
#pragma once

#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "base/json.h"
#include "platform/platform.h"

namespace pexlo {

struct EpicCatalogItem {
    std::string title;
    std::optional<std::string> art_url;
    bool is_game = false;
};

struct EpicCatalogMaps {
    std::map<std::string, EpicCatalogItem> by_id;
    std::map<std::string, EpicCatalogItem> by_app; // by the launcher's name of a release
};

// None for an item without a title.
std::optional<EpicCatalogItem> parse_epic_catalog_item(const json& item);

// The launcher's cache file as it lies on this PC; none when there is none. epic_catalog_app_ids decodes it.
std::optional<std::string> read_epic_catcache(const Platform& system);
EpicCatalogMaps epic_catalog_app_ids(std::string_view cache);

// The catalogue service's answer about several items: by item id.
std::map<std::string, EpicCatalogItem> parse_epic_bulk_items(const json& answer);

// The trimmed text under a key; none when there is none, when it is no text or when it is blank.
std::optional<std::string> json_get_str(const json& value, std::string_view key);

}
