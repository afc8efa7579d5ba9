#include "autofill/sites.h"

#include <algorithm>

#include "base/text.h"

namespace pexlo {

namespace {

constexpr std::string_view steam_sites = "steampowered.com steamcommunity.com";

// Each string is one group, its domains parted by a space. A login saved for one of them may be
// filled in on the others and their subdomains, so a group must hold only sites that share their
// accounts.
constexpr std::string_view related_sites[] = {
    steam_sites,
    "google.com youtube.com gmail.com",
    "live.com microsoft.com office.com outlook.com microsoftonline.com xbox.com bing.com",
    "epicgames.com unrealengine.com",
    "riotgames.com leagueoflegends.com playvalorant.com",
    "ea.com origin.com",
    "battle.net blizzard.com",
    "discord.com discordapp.com",
    "twitter.com x.com",
    "facebook.com messenger.com instagram.com",
    "amazon.com amazon.de amazon.co.uk amazon.fr amazon.it amazon.es",
    "playstation.com sony.com",
};

// Written without "-" and "_", which is_sign_in_page takes out of the path before it compares.
constexpr std::string_view path_words[] = {"login", "logon",  "signin",    "sso",    "auth",
                                           "oauth", "oauth2", "authorize", "session"};
constexpr std::string_view host_words[] = {"login",    "signin",  "sso", "auth",
                                           "accounts", "account", "id",  "passport"};

std::string_view before(std::string_view text, std::string_view any_of)
{
    // If none of the characters occurs, the whole text stays.
    return text.substr(0, text.find_first_of(any_of));
}

// A "://" in the path or the query belongs to another address, which anybody may write there.
std::string_view without_scheme(std::string_view address)
{
    address = trim(address);
    auto start = before(address, "/?#");
    if (start.ends_with(':') && address.substr(start.size()).starts_with("//"))
        address.remove_prefix(start.size() + 2);
    return address;
}

bool is_label(std::string_view text)
{
    return !text.empty() && !text.starts_with('-') && !text.ends_with('-') &&
           std::ranges::all_of(text, [](char c) { return is_ascii_alphanumeric(c) || c == '-'; });
}

bool lies_in(std::string_view host, std::string_view domain)
{
    // The dot keeps strangers out: "login.bank.example" lies in "bank.example", but
    // "mybank.example" has a "y" before it.
    return host.ends_with(domain) &&
           (host.size() == domain.size() || host[host.size() - domain.size() - 1] == '.');
}

bool lies_in_any(std::string_view host, std::string_view domains)
{
    return std::ranges::any_of(split(domains, ' '), [&](auto domain) { return lies_in(host, domain); });
}

bool is_of_site(const EntryRow& row, std::string_view host)
{
    auto own = url_site_host(row.url);
    return own && sites_match(*own, host);
}

// Words are what lies between characters that are neither letters nor digits.
bool has_word(std::string_view text, std::string_view wanted)
{
    std::string spaced;
    for (std::size_t position = 0; position < text.size();) {
        auto start = position;
        // Moves position on by a whole character, since one byte of a longer letter would not pass
        // for a letter.
        next_char(text, position);
        auto character = keep_alphanumeric(text.substr(start, position - start));
        // So "steam-alt" holds the word "steam" and "steamy" does not.
        spaced += character.empty() ? " " : character;
    }
    return holds(split(spaced, ' '), wanted);
}

}

std::optional<std::string> url_site_host(std::string_view address)
{
    auto name = before(without_scheme(address), "/?#");
    name = before(name.substr(name.rfind('@') + 1), ":"); // npos + 1 is 0
    while (name.starts_with("www."))
        name.remove_prefix(4);
    // A name without a dot is taken for a search or a title, not for a site.
    if (!name.contains('.') || !std::ranges::all_of(split(name, '.'), is_label))
        return std::nullopt;
    return ascii_lower(name);
}

std::string url_path(std::string_view address)
{
    address = without_scheme(address);
    auto slash = address.find('/');
    // No slash means the root, so "bank.example" and "bank.example/" have the same path.
    return slash == address.npos ? "/" : ascii_lower(before(address.substr(slash), "?#"));
}

bool sites_match(std::string_view host, std::string_view other_host)
{
    // Either may be the subdomain: an entry for bank.example fits login.bank.example and the other
    // way round. Two subdomains of one domain match only through a group.
    return lies_in(host, other_host) || lies_in(other_host, host) ||
           std::ranges::any_of(related_sites, [&](auto group) {
               // Both must lie in the same group, as mail.google.com and youtube.com do.
               return lies_in_any(other_host, group) && lies_in_any(host, group);
           });
}

bool is_sign_in_page(std::string_view host, std::string_view path)
{
    std::string joined(path);
    std::erase_if(joined, [](char c) { return c == '-' || c == '_'; });
    // A dot parts pieces like a slash, so "/sign-in.php" gives "signin" and "php". Only whole
    // pieces count, so "/author" is not "auth".
    std::ranges::replace(joined, '.', '/');
    return std::ranges::any_of(split(joined, '/'), [](auto piece) { return holds(path_words, piece); }) ||
           holds(host_words, before(host, "."));
}

bool entry_names_page(const EntryRow& row, std::string_view host, std::string_view path)
{
    auto own = url_path(row.url);
    // An entry saved for the root names no page in particular. Slashes at the end are dropped, so
    // "/account/login/" also names "/account/login" and what lies below it.
    return own != "/" && path.starts_with(own.substr(0, own.find_last_not_of('/') + 1)) &&
           is_of_site(row, host);
}

bool entry_fits_site(const EntryRow& row, std::string_view host)
{
    // An entry with a blank user name fits no site.
    return !trim(row.username).empty() && is_of_site(row, host);
}

bool entry_fits_steam(const EntryRow& row)
{
    auto url = ascii_lower(row.url), title = to_lower(row.title);
    return !trim(row.username).empty() &&
           (std::ranges::any_of(split(steam_sites, ' '), [&](auto site) { return url.contains(site); }) ||
            (title.contains("steam") && has_word(title, "steam")));
}

}
