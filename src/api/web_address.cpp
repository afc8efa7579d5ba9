// libcurl reads IPv4 addresses, ports and dots in paths as browsers do, and ICU the names of hosts. The rest
// is what browsers do beyond them.
#include "api/web_address.h"

#include <algorithm>
#include <memory>

#include <arpa/inet.h>
#include <curl/curl.h>
#include <fmt/format.h>
#include <unicode/uidna.h>

#include "base/text.h"

namespace pexlo {

namespace {

constexpr auto npos = std::string_view::npos;

bool is_control_or_space(char c)
{
    return static_cast<unsigned char>(c) <= ' ';
}

// Cuts off what begins at the first of these marks, and gives it.
std::string_view cut_from(std::string_view& text, std::string_view marks)
{
    auto rest = text.substr(std::min(text.find_first_of(marks), text.size()));
    text.remove_suffix(rest.size());
    return rest;
}

std::string escaped(std::string_view text, std::string_view also)
{
    std::string result;
    for (char c : text) {
        auto byte = static_cast<unsigned char>(c);
        result +=
            byte <= ' ' || byte > '~' || also.contains(c) ? fmt::format("%{:02X}", byte) : std::string(1, c);
    }
    return result;
}

std::string unescaped(std::string_view text)
{
    std::string result;
    for (std::size_t i = 0; i < text.size(); ++i) {
        auto byte = text[i] == '%' && i + 2 < text.size() ? hex_decode(text.substr(i + 1, 2)) : std::nullopt;
        result += byte ? byte->front() : text[i];
        i += byte ? 2 : 0;
    }
    return result;
}

// Empty where the address has no such part; none when it is no address.
std::optional<std::string> read_by_curl(const std::string& address, CURLUPart part)
{
    std::unique_ptr<CURLU, decltype(&curl_url_cleanup)> url(curl_url(), curl_url_cleanup);
    if (curl_url_set(url.get(), CURLUPART_URL, address.c_str(), 0) != CURLUE_OK)
        return std::nullopt;
    char* text = nullptr;
    curl_url_get(url.get(), part, &text, CURLU_NO_DEFAULT_PORT);
    std::unique_ptr<char, decltype(&curl_free)> owned(text, curl_free);
    return text ? text : "";
}

std::optional<std::string> ipv6_host(const std::string& text)
{
    unsigned char bytes[16];
    char shortest[INET6_ADDRSTRLEN];
    if (text.contains('\0') || inet_pton(AF_INET6, text.c_str(), bytes) != 1)
        return std::nullopt;
    std::string host = inet_ntop(AF_INET6, bytes, shortest, sizeof shortest);
    if (host.contains('.')) // browsers write an IPv4 address at its end in hexadecimal too
        host.replace(host.rfind(':') + 1, npos,
                     fmt::format("{:x}:{:x}", bytes[12] << 8 | bytes[13], bytes[14] << 8 | bytes[15]));
    return "[" + host + "]";
}

std::optional<std::string> ascii_name(const std::string& name)
{
    // Browsers care neither about hyphens nor about lengths.
    constexpr std::uint32_t allowed = UIDNA_ERROR_EMPTY_LABEL | UIDNA_ERROR_LABEL_TOO_LONG |
                                      UIDNA_ERROR_DOMAIN_NAME_TOO_LONG | UIDNA_ERROR_LEADING_HYPHEN |
                                      UIDNA_ERROR_TRAILING_HYPHEN | UIDNA_ERROR_HYPHEN_3_4;
    UErrorCode status = U_ZERO_ERROR;
    icu::LocalUIDNAPointer idna(
        uidna_openUTS46(UIDNA_CHECK_BIDI | UIDNA_CHECK_CONTEXTJ | UIDNA_NONTRANSITIONAL_TO_ASCII, &status));
    UIDNAInfo info = UIDNA_INFO_INITIALIZER;
    std::string ascii(name.size() * 20 + 20, '\0');
    auto size = uidna_nameToASCII_UTF8(idna.getAlias(), name.data(), static_cast<int>(name.size()),
                                       ascii.data(), static_cast<int>(ascii.size()), &info, &status);
    if (U_FAILURE(status) || (info.errors & ~allowed) != 0)
        return std::nullopt;
    ascii.resize(static_cast<std::size_t>(size));
    return ascii;
}

bool is_number(std::string_view label)
{
    return label.starts_with("0x") ? label.find_first_not_of("0123456789abcdef", 2) == npos
                                   : !label.empty() && label.find_first_not_of("0123456789") == npos;
}

std::optional<std::string> normal_host(std::string_view text)
{
    if (text.starts_with('['))
        return text.ends_with(']') ? ipv6_host(std::string(text.substr(1, text.size() - 2))) : std::nullopt;
    auto name = ascii_name(unescaped(text));
    if (!name || name->empty() || std::ranges::any_of(*name, is_control_or_space) ||
        name->find_first_of("#%/:<>?@[\\]^|\x7f") != npos)
        return std::nullopt;

    // A name that ends in a number is an IPv4 address in one of its many spellings, or nothing.
    auto labels = split(*name, '.');
    if (labels.size() > 1 && labels.back().empty())
        labels.pop_back();
    if (!is_number(labels.back()))
        return name;
    if (!std::ranges::all_of(labels, is_number))
        return std::nullopt;
    std::string numbers;
    for (auto label : labels)
        numbers.append(numbers.empty() ? "" : ".").append(label == "0x" ? "0" : label);
    auto address = read_by_curl("http://" + numbers, CURLUPART_HOST);
    in_addr ignored;
    return address && inet_pton(AF_INET, address->c_str(), &ignored) == 1 ? address : std::nullopt;
}

// With escaped dots as dots, for libcurl to resolve.
std::string plain_path(std::string path)
{
    std::ranges::replace(path, '\\', '/');
    std::string plain;
    for (auto segment : split(path.empty() ? "" : std::string_view(path).substr(1), '/')) {
        auto dots = unescaped(segment);
        plain += "/" + (dots == "." || dots == ".." ? dots : escaped(segment, "\"<>`{}"));
    }
    return plain;
}

}

std::optional<std::string> normalise_web_address(std::string_view text)
{
    while (!text.empty() && is_control_or_space(text.front()))
        text.remove_prefix(1);
    while (!text.empty() && is_control_or_space(text.back()))
        text.remove_suffix(1);
    std::string whole(text);
    std::erase_if(whole, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });

    std::string_view front = whole;
    auto rest = cut_from(front, ":");
    auto scheme = ascii_lower(front);
    if (rest.empty() || (scheme != "http" && scheme != "https"))
        return std::nullopt;
    rest.remove_prefix(std::min(rest.find_first_not_of("/\\", 1), rest.size()));
    auto fragment = cut_from(rest, "#"), query = cut_from(rest, "?"), path = cut_from(rest, "/\\");

    std::string credentials;
    if (auto at = rest.rfind('@'); at != npos) {
        auto user = rest.substr(0, at), password = cut_from(user, ":");
        if (!user.empty())
            return std::nullopt;
        if (password.size() > 1)
            credentials = ":" + escaped(password.substr(1), "\"<>`{}:;=@[]^|") + "@";
        rest.remove_prefix(at + 1);
    }
    auto colon = rest.find(':', rest.starts_with('[') ? rest.find(']') : 0);
    auto port = colon == npos ? "" : rest.substr(colon + 1);
    auto host = normal_host(rest.substr(0, colon));
    if (!host || port.find_first_not_of("0123456789") != npos)
        return std::nullopt;

    // Under another name: libcurl refuses some that browsers take.
    auto for_curl = fmt::format("{}://host:{}{}", scheme, port, plain_path(std::string(path)));
    auto own_port = read_by_curl(for_curl, CURLUPART_PORT), own_path = read_by_curl(for_curl, CURLUPART_PATH);
    if (!own_port || !own_path)
        return std::nullopt;
    return fmt::format("{}://{}{}{}{}{}{}{}", scheme, credentials, *host, own_port->empty() ? "" : ":",
                       *own_port, *own_path, escaped(query, "\"<>'"), escaped(fragment, "\"<>`"));
}

}
