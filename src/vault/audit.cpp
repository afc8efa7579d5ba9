/*
 * Sorts the entries of a vault into lists of ids by what is wrong with their passwords: empty,
 * weak, old or reused. An entry can be in several lists, but one without a password is only
 * reported as empty. Reuse shows once all ids have been grouped by password.
 */
#include "vault/audit.h"

#include <algorithm>
#include <cmath>
#include <map>

#include "base/text.h"
#include "base/time.h"

namespace pexlo {

namespace {

constexpr double weakest_bits = 45;
constexpr std::int64_t oldest_seconds = 365 * 24 * 60 * 60;

// A rough guess from the kinds of characters in it; repeating them helps only so far.
double strength_in_bits(std::string_view password)
{
    std::u32string characters;
    int small = 0, capital = 0, digits = 0, others = 0;
    for (std::size_t position = 0; position < password.size();) {
        auto c = next_char(password, position);
        characters += c;
        if (c >= 'a' && c <= 'z')
            small = 26;
        else if (c >= 'A' && c <= 'Z')
            capital = 26;
        else if (c >= '0' && c <= '9')
            digits = 10;
        else
            others = 33;
    }
    std::ranges::sort(characters);
    auto distinct = characters.size() - std::ranges::unique(characters).size();
    // Each distinct character counts at most three times: "abcabcabcabc" has 12 characters but
    // counts as 3 * 3 = 9, at log2(26) = 4.7 bits each. That makes about 42 and is weak.
    return std::log2(small + capital + digits + others) *
           static_cast<double>(std::min(3 * distinct, characters.size()));
}

}

VaultAudit audit(const std::vector<VaultEntry>& entries, std::int64_t unix_seconds)
{
    VaultAudit report;
    std::map<std::string_view, std::vector<std::string>> users; // of each password
    for (const auto& entry : entries) {
        if (entry.password.empty()) {
            report.empty.push_back(entry.id);
            continue;
        }
        if (strength_in_bits(entry.password.reveal()) < weakest_bits)
            report.weak.push_back(entry.id);
        users[entry.password.reveal()].push_back(entry.id);
        // An entry whose date cannot be read is not reported as old.
        if (auto changed = parse_rfc3339_secs(entry.passwordChangedAt);
            changed && unix_seconds - *changed > oldest_seconds)
            report.old.push_back(entry.id);
    }
    for (auto& [password, ids] : users)
        if (ids.size() > 1)
            report.reused.push_back(std::move(ids));
    return report;
}

}
