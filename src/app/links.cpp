#include "app/links.h"

#include <algorithm>

#include "base/argument.h"
#include "base/text.h"
#include "core/app_state.h"
#include "records/chat.h"
#include "shop/shop.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

// What follows "pexlo://KIND/", without slashes at its end.
std::optional<std::string_view> rest_of_link(std::string_view argument, std::string_view kind)
{
    argument = trim(argument);
    while (argument.starts_with('"'))
        argument.remove_prefix(1);
    while (argument.ends_with('"'))
        argument.remove_suffix(1);
    if (!argument.starts_with("pexlo://") && !argument.starts_with("PEXLO://"))
        return std::nullopt;
    argument.remove_prefix(8);
    if (!argument.starts_with(kind))
        return std::nullopt;
    argument.remove_prefix(kind.size());
    while (argument.ends_with('/'))
        argument.remove_suffix(1);
    return argument;
}

bool is_invitation(std::string_view code)
{
    return code.size() >= 3 && code.size() <= 32 && is_ascii_alphanumeric(code.front()) &&
           std::ranges::all_of(code, [](char c) { return is_ascii_alphanumeric(c) || c == '-' || c == '_'; });
}

}

bool open_links(Core& core, const std::vector<std::string>& arguments)
{
    for (const auto& argument : arguments)
        if (auto app = rest_of_link(argument, "store/install/"); app && open_install_link(core, *app))
            return true;
    for (const auto& argument : arguments) {
        auto place = rest_of_link(argument, "channel/");
        if (!place || !place->contains('/'))
            continue;
        std::string server(place->substr(0, place->find('/'))), channel(place->substr(place->find('/') + 1));
        if (!is_uuid_text(server) || !is_uuid_text(channel))
            continue;
        core.app->pending_channel.set({{server, channel}});
        core.windows->tell_main(events::community_open,
                                CommunityTarget{.channel = channel, .server = server});
        return true;
    }
    for (const auto& argument : arguments) {
        auto code = rest_of_link(argument, "server/");
        if (!code || !is_invitation(*code))
            continue;
        core.app->pending_invite.set(std::string(*code));
        core.windows->tell_main(events::community_invite, CommunityInvitation{std::string(*code)});
        return true;
    }
    return false;
}

}
