// What the communities' add-on cannot do from its page: pictures from this PC, and what waits for it.
#include <algorithm>

#include "api/client.h"
#include "base/argument.h"
#include "base/text.h"
#include "connection/connection.h"
#include "connection/presence.h"
#include "core/app_state.h"
#include "files/pictures.h"
#include "modules/modules.h"
#include "social/commands.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

// Checks what is asked for communities, then sends pictures to the service or changes shared app
// state. A picture takes two calls: a pick command lets the user choose it, and a later set or add
// command names it by a token that send_picture turns into bytes and uploads. A channel to open
// travels another way: it waits in core.app until a take command reads or empties it. Handlers
// stop at the first failed check, which TRY hands back as their own result.
constexpr PictureLimit theme_picture = {4 * 1024 * 1024, "A server's theme picture can be up to 4 MB."};
constexpr PictureLimit banner = {6 * 1024 * 1024, "A server's banner can be up to 6 MB."};

// The limit is a template argument, so each one yields a separate function that can be registered
// under its own name. A reference argument needs an object with static storage, which is why the
// limits stand at namespace scope.
template <const PictureLimit& limit>
Result<std::optional<PickedImage>> pick(Core& core, const WindowPtr& window)
{
    TRY(core.modules->require("community"));
    TRY(require_main_window(window));
    return pick_picture(core, limit);
}

// `place` is "icon", "theme/image", "banner" or "emojis?name=…". Gives what the service answered.
Result<std::string> send_picture(Core& core, std::string method, const std::string& server,
                                 const std::string& place, std::string_view token, const PictureLimit& limit)
{
    TRY(core.modules->require("community"));
    // The id becomes part of the path, so a slash or question mark in it would change which
    // address is asked. Only UUID text gets that far.
    if (!is_uuid_text(server))
        return rejected(400);
    // Pass the same limit as the matching pick command, or a picture that was accepted there can
    // be refused here.
    auto picture = TRY(read_picked_picture(core, token, limit));
    auto answer =
        TRY(core.api->ask({.unauthorized = Unauthorized::SignsOut,
                           .method = std::move(method),
                           .path = "/app/community/servers/" + server + "/" + place,
                           .body = RequestBody::bytes(std::move(picture.bytes), std::string(picture.type)),
                           .time_out = Seconds(120),
                           .explained = refusals}));
    return std::move(answer.body);
}

// An answer that does not parse is reported as 502, a bad reply from the service, so callers never
// get a discarded value.
Result<json> as_json(std::string_view answer)
{
    auto value = read_json(answer);
    if (value.is_discarded())
        return rejected(502);
    return value;
}

Result<json> community_set_picture(Core& core, std::string server, std::string token)
{
    return as_json(TRY(send_picture(core, "PUT", server, "icon", token, small_picture)));
}

// Only success or failure matters here: the body that send_picture returns is dropped.
Result<> community_set_theme_image(Core& core, std::string server, std::string token)
{
    TRY(send_picture(core, "PUT", server, "theme/image", token, theme_picture));
    return {};
}

Result<> community_set_banner(Core& core, std::string server, std::string token)
{
    TRY(send_picture(core, "PUT", server, "banner", token, banner));
    return {};
}

Result<json> community_add_emoji(Core& core, std::string server, std::string name, std::string token)
{
    TRY(core.modules->require("community"));
    // The name goes into the query unescaped, which works because letters, digits and underscores
    // need no escaping. "a" fails on length and "a-b" on the hyphen. Allowing more characters
    // would call for escaping below.
    if (name.size() < 2 || name.size() > 32 ||
        !std::ranges::all_of(name, [](char c) { return is_ascii_alphanumeric(c) || c == '_'; }))
        return rejected(400);
    return as_json(TRY(send_picture(core, "POST", server, "emojis?name=" + name, token, small_picture)));
}

Result<> community_open(Core& core, std::string server, std::string channel)
{
    TRY(core.modules->require("community"));
    if (!is_uuid_text(server) || !is_uuid_text(channel))
        return rejected(400);
    // The target is stored before the window is shown and told, so a page that reacts to the event
    // at once already finds it with community_take_open. The stored pair is server first, then
    // channel.
    core.app->pending_channel.set({{server, channel}});
    core.windows->show_main();
    core.windows->tell_main(events::community_open, CommunityTarget{.channel = channel, .server = server});
    return {};
}

// The main page only looks, and leaves it for the add-on's.
template <class T>
Result<std::optional<T>> take(Core& core, Guarded<std::optional<T>>& pending, std::optional<bool> keep)
{
    TRY(core.modules->require("community"));
    // A missing keep counts as false. With keep set, two calls in a row give the same value;
    // without it the first call gets the value and leaves nullopt for the second.
    return keep.value_or(false) ? pending.copy() : pending.exchange(std::nullopt);
}

Result<std::optional<std::array<std::string, 2>>> community_take_open(Core& core, std::optional<bool> keep)
{
    return take(core, core.app->pending_channel, keep);
}

Result<std::optional<std::string>> community_take_invite(Core& core, std::optional<bool> keep)
{
    return take(core, core.app->pending_invite, keep);
}

void community_dnd_set(Core& core, bool on)
{
    core.app->do_not_disturb = on;
}

Result<> community_activity_set(Core& core, std::optional<std::string> kind)
{
    // No kind at all passes the check and is handed on as nullopt. The comparison is exact, so
    // "voice" in small letters is rejected.
    if (kind && kind != "VOICE" && kind != "SHARING")
        return rejected(400);
    core.connection->presence->set_activity(std::move(kind));
    return {};
}

}

void add_community_commands(Commands& commands)
{
    // The limit is bound to the command's name here, so the caller cannot choose a larger one.
    commands.add("community_pick_picture", pick<small_picture>);
    commands.add("community_pick_theme_image", pick<theme_picture>);
    commands.add("community_pick_banner", pick<banner>);
    commands.add("community_set_picture", community_set_picture);
    commands.add("community_set_theme_image", community_set_theme_image);
    commands.add("community_set_banner", community_set_banner);
    commands.add("community_add_emoji", community_add_emoji);
    commands.add("community_open", community_open);
    commands.add("community_take_open", community_take_open);
    commands.add("community_take_invite", community_take_invite);
    commands.add("community_dnd_set", community_dnd_set);
    commands.add("community_activity_set", community_activity_set);
}

}
