#include "library/epic_sign_in.h"

#include <algorithm>
#include <cstdlib>

#include "base/text.h"
#include "library/epic_import.h"
#include "shell/shell.h"

namespace pexlo {

namespace {

constexpr std::string_view web_host = "www.epicgames.com", web_domain = "epicgames.com";

// No such host can exist, so that a code never leaves this PC on its way from the page to us.
constexpr std::string_view code_host = "pexlo-epic-code.invalid";

// The store's last page shows the code as text and nothing else: it is read there, in the top document only.
constexpr std::string_view capture_script = R"js((() => {
    if (window.top !== window) return;
    const host = location.hostname;
    if (host !== "{domain}" && !host.endsWith(".{domain}")) return;
    if (!location.pathname.startsWith("/id/api/redirect")) return;
    let attempts = 0;
    const timer = setInterval(() => {
        const text = document.body ? document.body.innerText : "";
        const found = text.match(/"authorizationCode"\s*:\s*"([0-9a-fA-F]{32})"/) ||
            text.match(/[?&]code=([0-9a-fA-F]{32})/);
        if (found) {
            clearInterval(timer);
            location.replace("https://{code_host}/" + found[1]);
        } else if (++attempts > 80) {
            clearInterval(timer);
        }
    }, 250);
})();)js";

std::string filled(std::string_view text, std::string_view placeholder, std::string_view value)
{
    std::string result(text);
    for (std::size_t at = 0; (at = result.find(placeholder, at)) != result.npos; at += value.size())
        result.replace(at, placeholder.size(), value);
    return result;
}

std::string sign_in_address(std::string_view client_id)
{
    auto host = std::string(web_host);
    return "https://" + host + "/id/login?redirectUrl=https%3A//" + host + "/id/api/redirect%3FclientId%3D" +
           url_encode(client_id) + "%26responseType%3Dcode";
}

struct Address {
    std::string scheme, host;
    std::string_view path, query;
};

Address parts_of(std::string_view url)
{
    Address parts;
    auto colon = url.find(':');
    parts.scheme = ascii_lower(url.substr(0, std::min(colon, url.size())));
    if (colon == url.npos || !url.substr(colon).starts_with("://"))
        return parts;
    auto rest = url.substr(colon + 3);
    rest = rest.substr(0, rest.find('#'));
    auto authority = rest.substr(0, rest.find_first_of("/?"));
    rest.remove_prefix(authority.size());
    authority.remove_prefix(authority.rfind('@') + 1); // npos + 1 is 0
    parts.host = ascii_lower(authority.substr(0, authority.find(':')));
    parts.path = rest.substr(0, rest.find('?'));
    parts.query = rest.substr(std::min(parts.path.size() + 1, rest.size()));
    return parts;
}

}

std::optional<EpicClient> epic_client()
{
    const char* id = std::getenv("PEXLO_EPIC_CLIENT_ID");
    const char* secret = std::getenv("PEXLO_EPIC_CLIENT_SECRET");
    if (!id || !*id || !secret || !*secret)
        return std::nullopt;
    return EpicClient{id, Secret::copy_of(secret)};
}

Result<> open_epic_window(Core& core, const EpicClient& client, std::function<void(std::string)> on_code)
{
    if (auto open = core.shell.find(epic_window)) {
        open->restore();
        open->show();
        open->focus();
        return {};
    }
    auto may_navigate = [on_code = std::move(on_code), taken = false](std::string_view url) mutable {
        if (auto code = epic_code_in_address(url)) {
            if (!std::exchange(taken, true))
                on_code(*std::move(code));
            return false;
        }
        auto scheme = parts_of(url).scheme;
        return scheme == "https" || scheme == "about";
    };
    WindowOptions options;
    options.label = epic_window;
    options.outside_address = sign_in_address(client.id);
    options.title = "Sign in to Epic Games";
    options.size = {560, 780};
    options.smallest_size = {420, 560};
    options.user_agent = "Mozilla/5.0 (Windows NT 10.0; Win64; x64) EpicGamesLauncher";
    options.first_script = filled(filled(capture_script, "{domain}", web_domain), "{code_host}", code_host);
    options.may_navigate = std::move(may_navigate);
    TRY(core.shell.open(std::move(options)));
    return {};
}

std::optional<std::string> epic_code_in_address(std::string_view url)
{
    auto address = parts_of(url);
    if (address.host == code_host) {
        auto path = address.path;
        path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
        return epic_code_from_text(path);
    }
    if (address.host == "localhost" && address.path == "/launcher/authorized")
        for (auto pair : split(address.query, '&'))
            if (pair.starts_with("code="))
                return epic_code_from_text(pair.substr(5));
    return std::nullopt;
}

std::optional<std::string> epic_code_from_text(std::string_view text)
{
    constexpr std::string_view member = "authorizationCode";
    text = trim(text);
    auto named = text.find(member);
    if (named != text.npos)
        text.remove_prefix(named + member.size());
    auto begin = std::ranges::find_if(text, is_ascii_alphanumeric);
    auto end = std::find_if_not(begin, text.end(), is_ascii_alphanumeric);
    if (named == text.npos)
        // Only at its ends may the text hold anything else.
        end = std::find_if(text.rbegin(), std::make_reverse_iterator(begin), is_ascii_alphanumeric).base();
    std::string code = ascii_lower({begin, end});
    bool right = code.size() == 32 && code.find_first_not_of("0123456789abcdef") == code.npos;
    return right ? std::optional(std::move(code)) : std::nullopt;
}
}
