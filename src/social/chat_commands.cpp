// What a chat needs beside its messages: a window, ways to people, games and pages, previews, GIFs.
#include <algorithm>

#include "api/client.h"
#include "api/web_address.h"
#include "base/argument.h"
#include "base/text.h"
#include "connection/connection.h"
#include "connection/people.h"
#include "core/app_state.h"
#include "modules/modules.h"
#include "platform/opener.h"
#include "social/commands.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr std::size_t longest_address = 2000;

Result<> chat_open(Core& core, std::string username)
{
    // Somebody who is not among the known people still gets a window, titled with the username.
    auto person = core.connection->people->known(username);
    return core.windows->open_chat(username, person ? person->displayName : username);
}

Result<> chat_embedded(Core& core, const WindowPtr& window, std::optional<std::string> username)
{
    TRY(require_main_window(window));
    // No username is valid too: it empties embedded_chat, which says that the page shows no chat.
    if (username)
        TRY(validate_username(*username));
    core.connection->embedded_chat.set(std::move(username));
    return {};
}

// The request waits for a main window that has yet to load its page.
void open_in_main(Core& core, std::string target, std::string_view title)
{
    // Set before the window is shown, so that a page loading because of show_main finds it. The
    // event is for a page that is already there.
    core.app->pending_open.set({{std::move(target), std::string(title)}});
    core.windows->show_main();
    core.windows->tell_main(events::open_game);
}

// The "@" tells a person from a game, whose slug is passed as it is.
Result<> chat_open_person(Core& core, std::string username)
{
    TRY(validate_username(username));
    open_in_main(core, "@" + username, "");
    return {};
}

Result<> chat_open_game(Core& core, std::string slug, std::string title)
{
    TRY(check_arg_length(slug));
    // An overlong slug is refused, but an overlong title is only cut.
    open_in_main(core, slug, first_chars(title, 200));
    return {};
}

Result<> chat_open_link(Core& core, std::string url)
{
    // The length is looked at first, so a huge text is never parsed. What gets opened is the
    // normalised address and not the text that came in.
    auto address = url.size() <= longest_address ? normalise_web_address(url) : std::nullopt;
    if (!address)
        return rejected(400);
    if (!core.system.opener->open_address(*address))
        return said("The browser could not be opened.");
    return {};
}

// The same as chat_open_link, but refused while the community add-on is not installed.
Result<> community_open_link(Core& core, std::string url)
{
    TRY(core.modules->require("community"));
    return chat_open_link(core, std::move(url));
}

Result<std::optional<LinkPreview>> link_preview(Core& core, std::string url)
{
    constexpr int no_content = 204;
    if (url.size() > longest_address || !(url.starts_with("http://") || url.starts_with("https://")))
        return rejected(400);
    auto answer = TRY(core.api->ask(
        {.unauthorized = Unauthorized::SignsOut, .path = "/app/link-previews", .query = {{"url", url}}}));
    // Having no preview is a success with nothing in it, while an answer that cannot be read is a
    // 502.
    if (answer.status == no_content)
        return std::nullopt;
    auto preview = from_json<LinkPreview>(std::string_view(answer.body));
    if (!preview)
        return rejected(502);
    preview->tidy();
    return *std::move(preview);
}

Result<Gifs> gif_search(Core& core, std::string query, std::string language)
{
    if (count_chars(query) > 100)
        return rejected(400);
    // Only exactly "cs" asks for Czech; "cs-CZ" goes out as "en".
    Request request{.unauthorized = Unauthorized::SignsOut,
                    .path = "/app/gifs",
                    .query = {{"lang", language == "cs" ? "cs" : "en"}}};
    // A query of blanks leaves "q" out altogether instead of sending it empty.
    if (!trim(query).empty())
        request.query.emplace_back("q", trim(query));
    auto gifs = TRY(core.api->fetch<Gifs>(std::move(request)));
    // An id becomes part of an address.
    std::erase_if(gifs.items, [](const Gif& gif) {
        // all_of is true for an empty id, so it is the length check that has to drop that one.
        return !check_arg_length(gif.id, 64) || !std::ranges::all_of(gif.id, is_ascii_alphanumeric);
    });
    // Cut after the filter, so that dropped entries take none of the 50 places. Without min, a
    // list of three would be filled up with 47 empty ones.
    gifs.items.resize(std::min<std::size_t>(gifs.items.size(), 50));
    // The limit is in characters but resize counts bytes, so the size of the shortened text says
    // where to cut.
    for (auto& gif : gifs.items)
        gif.title.resize(first_chars(gif.title, 120).size());
    return gifs;
}

}

// The pages know the commands by these strings.
void add_chat_commands(Commands& commands)
{
    commands.add("chat_open", chat_open);
    commands.add("chat_embedded", chat_embedded);
    commands.add("chat_open_person", chat_open_person);
    commands.add("chat_open_game", chat_open_game);
    commands.add("chat_open_link", chat_open_link);
    commands.add("community_open_link", community_open_link);
    commands.add("link_preview", link_preview);
    commands.add("gif_search", gif_search);
}

}
