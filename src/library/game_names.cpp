#include "library/game_names.h"

#include <algorithm>
#include <array>
#include <vector>

#include "base/text.h"

namespace pexlo {

namespace {

constexpr std::array<std::string_view, 7> noise_words = {"x64",      "x86",    "win64", "win32",
                                                         "portable", "repack", "-"};

bool is_digits(std::string_view text)
{
    return !text.empty() && std::ranges::all_of(text, [](char c) { return c >= '0' && c <= '9'; });
}

std::string_view without_leading_v(std::string_view text)
{
    return text.starts_with('v') ? text.substr(1) : text;
}

bool is_version(std::string_view text)
{
    return text.find('.') != text.npos &&
           std::ranges::all_of(text, [](char c) { return c == '.' || (c >= '0' && c <= '9'); });
}

bool is_noise_word(std::string_view word)
{
    auto lower = to_lower(word);
    return is_version(lower) || is_version(without_leading_v(lower)) ||
           (lower.starts_with("build") && is_digits(std::string_view(lower).substr(5))) ||
           holds(noise_words, lower);
}

// "Best Game (Early Access) [GOG]" is "Best Game  ".
std::string without_brackets(std::string_view text)
{
    std::string kept;
    int depth = 0;
    for (char c : text) {
        if (c == '(' || c == '[')
            ++depth;
        else if (c == ')' || c == ']')
            depth = std::max(0, depth - 1);
        else if (depth == 0)
            kept += c;
    }
    return kept;
}

// "Game-CODEX" is "Game"; "Half-Life" stays.
std::string_view without_release_mark(std::string_view word)
{
    auto dash = word.rfind('-');
    if (dash == word.npos || dash == 0)
        return word;
    auto mark = word.substr(dash + 1);
    bool capitals =
        std::ranges::all_of(mark, [](char c) { return (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9'); });
    return mark.size() >= 2 && mark.size() <= 10 && capitals ? word.substr(0, dash) : word;
}

std::vector<std::string_view> split_at_dots(std::string_view text)
{
    std::vector<std::string_view> parts;
    for (auto part : split(text, '.'))
        for (auto word : split(part, '_'))
            if (!word.empty())
                parts.push_back(word);
    return parts;
}

bool has_capital(std::string_view text)
{
    for (std::size_t i = 0; i < text.size();) {
        auto start = i;
        auto character = next_char(text, i);
        auto itself = text.substr(start, i - start);
        bool may_be = (character >= 'A' && character <= 'Z') || character >= 0xC0;
        if (may_be && to_lower(itself) != itself)
            return true;
    }
    return false;
}

}

std::string tidy_program_name(std::string_view text)
{
    auto kept = without_brackets(text);
    auto name = trim(kept);
    if (is_noise_word(name)) // a folder for one version: "1.0.4"
        return "";
    bool spaced = name.find(' ') != name.npos;
    auto parts = spaced ? words(name) : split_at_dots(name);
    if (!parts.empty())
        parts.back() = without_release_mark(parts.back());
    while (!spaced && parts.size() > 1 && is_digits(without_leading_v(to_lower(parts.back()))))
        parts.pop_back();

    std::string tidy;
    for (auto word : parts)
        if (!is_noise_word(word))
            tidy.append(tidy.empty() ? "" : " ").append(word);
    return std::string(trim(tidy));
}

std::string title_case_if_lower(std::string_view text)
{
    if (has_capital(text))
        return std::string(text);
    std::string title;
    bool first_of_word = true;
    for (std::size_t i = 0; i < text.size();) {
        auto start = i;
        next_char(text, i);
        auto character = text.substr(start, i - start);
        title += first_of_word ? to_upper(character) : std::string(character);
        first_of_word = character == " ";
    }
    return title;
}

std::string slugify(std::string_view text)
{
    auto lower = to_lower(text);
    std::string slug;
    for (std::size_t i = 0; i < lower.size();) {
        auto start = i;
        next_char(lower, i);
        auto kept = keep_alphanumeric(std::string_view(lower).substr(start, i - start));
        if (!kept.empty())
            slug += kept;
        else if (!slug.empty() && !slug.ends_with('-'))
            slug += '-';
    }
    if (slug.ends_with('-'))
        slug.pop_back();
    return std::string(first_chars(slug, 100));
}

}
