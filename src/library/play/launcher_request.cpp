/*
 * Builds the address that asks a launcher to start a game, and delivers it. Ids are put into the
 * address as they are, so those with other than plain characters are refused first. For delivery
 * the registry is asked which command belongs to the address's scheme, the user's entry before the
 * machine's. If there is none, or it does not start, the desktop opens the address.
 */
#include "library/play/launcher_request.h"

#include <algorithm>
#include <vector>

#include "base/text.h"
#include "platform/opener.h"
#include "platform/processes.h"
#include "platform/registry.h"

namespace pexlo {

namespace {

constexpr std::size_t longest_id = 120;

// A blank, "&" or "/" in an id would change the meaning of the address around it. Such an id is
// refused as a whole, as is one of more than 120 bytes.
bool is_plain_id(std::string_view id)
{
    return !id.empty() && id.size() <= longest_id && std::ranges::all_of(id, [](char byte) {
        return is_ascii_alphanumeric(byte) || byte == '-' || byte == '.' || byte == '_';
    });
}

// "C:\Program Files (x86)\Steam\steam.exe" -- "%1"
std::vector<std::string> command_parts(std::string_view command)
{
    std::vector<std::string> parts;
    // `open` tells whether a part has begun. A quotation mark begins one too, so "" gives an empty
    // part, while several blanks in a row give none.
    bool quoted = false, open = false;
    for (char byte : command) {
        if (byte == '"')
            quoted = !quoted;
        if (byte == ' ' && !quoted) {
            open = false;
            continue;
        }
        if (!open)
            parts.emplace_back();
        open = true;
        if (byte != '"')
            parts.back() += byte;
    }
    return parts;
}

// The command that a program of the PC registered for addresses of its own kind.
std::optional<std::string> registered_command(const Registry& registry, std::string_view scheme)
{
    auto key = "Software\\Classes\\" + std::string(scheme) + "\\shell\\open\\command";
    auto command = registry.text(Registry::Root::CurrentUser, key, "");
    return command ? command : registry.text(Registry::Root::LocalMachine, key, "");
}

}

std::optional<std::string> launcher_uri(GameSource source, std::string_view id)
{
    if (!is_plain_id(id))
        return std::nullopt;
    std::string name(id);
    switch (source) {
    case GameSource::Steam:
        return "steam://rungameid/" + name;
    case GameSource::Epic:
        return "com.epicgames.launcher://apps/" + name + "?action=launch&silent=true";
    case GameSource::Ubisoft:
        return "uplay://launch/" + name + "/0";
    case GameSource::Ea:
        return "origin2://game/launch/?offerIds=" + name;
    default:
        return std::nullopt;
    }
}

bool open_launcher_uri(const Platform& system, std::string_view uri)
{
    // A launcher under Wine is known to the PC's registry only.
    if (auto command = registered_command(*system.registry, uri.substr(0, uri.find(':')))) {
        // Split first and filled in afterwards, so the address stays one argument whatever it
        // contains.
        auto parts = command_parts(*command);
        for (auto& part : parts)
            if (auto place = part.find("%1"); place != part.npos)
                part.replace(place, 2, uri);
        // The first part is the program, the rest its arguments. A failed start is not reported
        // but falls through to the desktop.
        if (!parts.empty() && system.processes->start(parts[0], {parts.begin() + 1, parts.end()}))
            return true;
    }
    return system.opener->open_address(uri).has_value();
}

}
