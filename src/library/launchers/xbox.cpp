/*
 * Finds installed games by walking the fixed drives. A drive with a .GamingRoot file in its root
 * is searched for folders in XboxGames, and each folder whose Content\MicrosoftGame.config yields
 * an Identity name becomes one ScannedGame. The config is read by plain text search, not by an XML
 * parser. The scan and the presence check share the drive filter, so the launcher can be present
 * without a single game.
 */
#include <algorithm>

#include "base/text.h"
#include "library/launchers/readers.h"
#include "platform/drives.h"
#include "platform/pc_files.h"
#include "platform/pc_path.h"

namespace pexlo {

namespace {

constexpr std::size_t largest_config = 1u << 20;

// "Fox &amp; Hound" is a spelling of "Fox & Hound".
std::string without_entities(std::string_view text)
{
    // One pass from left to right, and what was decoded is not looked at again: "&amp;lt;" becomes
    // "&lt;", not "<". An entity that is not in the table stays as it was written.
    static constexpr std::pair<std::string_view, char> entities[] = {
        {"&amp;", '&'}, {"&lt;", '<'}, {"&gt;", '>'}, {"&quot;", '"'}, {"&apos;", '\''}, {"&#39;", '\''}};
    std::string plain;
    while (!text.empty()) {
        auto entity = std::ranges::find_if(entities, [&](auto& one) { return text.starts_with(one.first); });
        bool found = entity != std::end(entities);
        plain += found ? entity->second : text.front();
        text.remove_prefix(found ? entity->first.size() : 1);
    }
    return plain;
}

// The attribute's text, from the first element of that name.
std::optional<std::string> xml_attr(std::string_view text, std::string_view element,
                                    std::string_view attribute)
{
    auto start = text.find("<" + std::string(element));
    if (start == text.npos)
        return std::nullopt;
    auto end = text.find('>', start);
    if (end == text.npos)
        return std::nullopt;
    // What follows the element's name up to the '>': of <Identity Name="A"> the nine characters
    // from the blank to the last quote.
    auto tag = text.substr(start + 1 + element.size(), end - start - 1 - element.size());
    auto opening = std::string(attribute) + "=\"";
    auto value = tag.find(opening);
    if (value == tag.npos)
        return std::nullopt;
    tag.remove_prefix(value + opening.size());
    auto closing = tag.find('"');
    // Entities are decoded only after the cut, so that a &quot; inside the value does not end it.
    return closing == tag.npos ? std::nullopt : std::optional(without_entities(tag.substr(0, closing)));
}

// Drives with games of the Xbox app carry a mark.
std::vector<PcPath> gaming_drives(const Platform& system)
{
    auto roots = system.drives->fixed();
    std::erase_if(roots,
                  [&](const auto& root) { return !is_file(*system.drives, join(root, ".GamingRoot")); });
    return roots;
}

}

std::vector<ScannedGame> scan_xbox(const Platform& system)
{
    std::vector<ScannedGame> games;
    for (const auto& root : gaming_drives(system)) {
        auto folder = join(root, "XboxGames");
        for (const auto& own_name : names_in(*system.drives, folder)) {
            auto content = join(join(folder, own_name), "Content");
            auto config = read_file(*system.drives, join(content, "MicrosoftGame.config"), largest_config);
            auto id = config ? xml_attr(*config, "Identity", "Name") : std::nullopt;
            // Without an id there is no key for the game, so the folder is left out.
            if (!id)
                continue;
            auto name = xml_attr(*config, "ShellVisuals", "DefaultDisplayName").value_or("");
            if (trim(name).empty() ||
                name.starts_with("ms-resource:")) // a text that only Windows could look up
                name = own_name;
            games.push_back({*id, name, content, {}, GameSource::Xbox});
        }
    }
    return games;
}

bool xbox_present(const Platform& system)
{
    return !gaming_drives(system).empty();
}

}
