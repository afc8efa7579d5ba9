// The list of logins: what may stand in one, and how the list is searched and changed.
#include <algorithm>

#include "base/characters.h"
#include "base/random.h"
#include "base/text.h"
#include "vault/totp.h"
#include "vault/vault.h"

namespace pexlo {

namespace {

// Only adding checks the number of entries, so a full vault can still be edited. Share records are
// counted for each entry.
constexpr std::size_t most_entries = 20'000, most_share_records = 100;
// In characters.
constexpr std::size_t longest_title = 120, longest_username = 200, longest_password = 1024, longest_url = 500,
                      longest_notes = 10'000, longest_folder = 40, longest_totp = 600;

// Without control characters other than the line feed, and cut.
std::string cleaned(std::string_view text, std::size_t limit)
{
    // Dropped characters do not count towards the limit: with a limit of 3, a, tab, b, c, d gives
    // "abc". A carriage return goes too, so Windows line ends become plain line feeds.
    std::string kept;
    for (std::size_t position = 0; position < text.size() && limit > 0;)
        if (auto character = next_char(text, position); character == '\n' || !is_control(character)) {
            append_char(kept, character);
            --limit;
        }
    return kept;
}

// Trimmed before the cut, so that leading spaces do not use up the limit, and again after it,
// since dropping control characters can leave nothing but spaces.
bool has_title(const EntryInput& input)
{
    return !trim(cleaned(trim(input.title), longest_title)).empty();
}

// One that had to be cut would give wrong codes.
bool has_unreadable_totp(const EntryInput& input)
{
    // No secret at all is fine. The length is counted before fill() cuts the text, because the cut
    // one might still parse.
    auto secret = trim(input.totp.reveal());
    return !secret.empty() && (count_chars(secret) > longest_totp || !parse_totp_secret(secret));
}

// Overwrites what a person can edit and leaves id, createdAt and the share records alone, so an
// edit keeps them. The password is cut to its limit but not cleaned: control characters in it
// stay.
void fill(VaultEntry& entry, const EntryInput& input, const std::string& now)
{
    auto password = Secret::copy_of(first_chars(input.password.reveal(), longest_password));
    // Compared before the old password is replaced and after the new one is cut, so saving the
    // same password again does not make it look fresh.
    if (password != entry.password)
        entry.passwordChangedAt = now;
    entry.password = std::move(password);
    entry.title = cleaned(trim(input.title), longest_title);
    entry.username = cleaned(input.username, longest_username);
    entry.url = cleaned(trim(input.url), longest_url);
    entry.notes = Secret(cleaned(input.notes.reveal(), longest_notes));
    entry.folder = cleaned(trim(input.folder), longest_folder);
    entry.favorite = input.favorite;
    entry.totp = Secret(cleaned(trim(input.totp.reveal()), longest_totp));
    entry.updatedAt = now;
}

// The pointer holds only until the list grows or shrinks. A failure leaves the list as it was,
// since the id is made before anything is added.
Result<VaultEntry*> add_entry(VaultData& content, const std::string& now)
{
    if (content.entries.size() >= most_entries)
        return said("The vault is full.");
    auto id = TRY(random_uuid());
    // passwordChangedAt is set here because fill() sees no change where a new entry has an empty
    // password.
    return &content.entries.emplace_back(
        VaultEntry{.id = std::move(id), .createdAt = now, .passwordChangedAt = now});
}

// Leaves out the id, the times and the share records, which differ between two tries of the same
// login. The tuple holds references, so no secret is copied.
bool say_the_same(const VaultEntry& one, const VaultEntry& other)
{
    auto facts = [](const VaultEntry& entry) {
        return std::tie(entry.title, entry.username, entry.password, entry.url, entry.notes, entry.folder,
                        entry.favorite, entry.totp);
    };
    return facts(one) == facts(other);
}

// Whoever was told that a save failed tries it again, and means the same login: the last one gives way to one
// of those that `failed`, each once. Gives the id of the one that stays.
std::string take_up_earlier_try(VaultData& content, std::set<std::string>& failed)
{
    auto& last = content.entries.back();
    // Expects the new entry at the end, under a fresh id that is not in `failed`, so it does not
    // find itself.
    auto earlier = std::ranges::find_if(content.entries, [&](const VaultEntry& each) {
        return !failed.empty() && say_the_same(each, last) && failed.contains(each.id);
    });
    if (earlier == content.entries.end())
        return last.id;
    // Once taken up, an id no longer counts as failed: two equal logins in one import take up two
    // failed entries, not the same one twice.
    failed.erase(earlier->id);
    content.entries.pop_back();
    return earlier->id;
}

// Serves const and changeable lists; the pointer is const where the list is. It points into the
// list, so it must not outlive the lock or a change of the list's length.
template <class Entries>
auto find_entry(Entries& entries, std::string_view id) -> Result<decltype(entries.data())>
{
    auto found = std::ranges::find(entries, id, &VaultEntry::id);
    if (found == entries.end())
        return rejected(404);
    return &*found;
}

// The query has to be in lower case already. Passwords and notes are not searched.
std::vector<EntryRow> rows_of(const std::vector<VaultEntry>& entries, std::string_view lower_query)
{
    auto holds_query = [&](std::string_view text) { return to_lower(text).contains(lower_query); };
    std::vector<std::tuple<bool, std::string, const VaultEntry*>> ranked; // the last keeps equals in order
    for (const auto& entry : entries)
        if (lower_query.empty() || holds_query(entry.title) || holds_query(entry.username) ||
            holds_query(entry.url) || holds_query(entry.folder))
            ranked.emplace_back(!entry.favorite, to_lower(entry.title), &entry);
    // Favorites come first, because false sorts before true: a favorite "Zoo" stands above a plain
    // "apple". Within each group the lower-case titles decide.
    std::ranges::sort(ranked);

    std::vector<EntryRow> rows;
    rows.reserve(ranked.size());
    for (const auto& rank : ranked) {
        const auto& entry = *std::get<2>(rank);
        // Of the two-factor secret a row tells only whether there is one.
        rows.push_back({entry.id, entry.title, entry.username, entry.url, entry.folder, entry.favorite,
                        !entry.totp.empty(), entry.updatedAt, entry.sharedWith, entry.sharedFrom});
    }
    return rows;
}

}

Result<std::vector<EntryRow>> Vault::list(std::string_view query)
{
    return read([&](const auto& entries) { return rows_of(entries, to_lower(trim(query))); });
}

// Carries out an overdue lock first, but does not touch last_use itself, so looking at the list
// this way does not put off the automatic lock.
Result<std::vector<EntryRow>> Vault::glance()
{
    lock_if_idle();
    auto state = state_.lock();
    if (!*state)
        return rejected(423);
    return rows_of((*state)->content.entries, "");
}

void Vault::note_use()
{
    // Has to come first: otherwise a use after the time had run out would keep the vault open. A
    // locked vault stays locked.
    lock_if_idle();
    if (auto state = state_.lock(); *state)
        (*state)->last_use = clock_->uptime();
}

Result<VaultEntry> Vault::entry(std::string_view id)
{
    return TRY(read([&](const auto& entries) -> Result<VaultEntry> {
        const VaultEntry& entry = *TRY(find_entry(entries, id));
        // Secrets are copied by name, and the values must stand in the order of VaultEntry's
        // members. The outer TRY takes off the failure of read(), and what is left is the result
        // of the search.
        return VaultEntry{entry.id,          entry.title,        entry.username,  entry.password.copy(),
                          entry.url,         entry.notes.copy(), entry.folder,    entry.favorite,
                          entry.totp.copy(), entry.createdAt,    entry.updatedAt, entry.passwordChangedAt,
                          entry.sharedWith,  entry.sharedFrom};
    }));
}

// An empty id adds an entry, any other edits that one. Both checks come before change(), so
// refused input does not touch the list.
Result<std::string> Vault::save_entry(EntryInput input, std::optional<SentBy> shared_from)
{
    if (!has_title(input))
        return said("Give it a name.");
    if (has_unreadable_totp(input))
        return said("That two-factor secret is not one this program can read. Paste the secret key, or the "
                    "otpauth address.");
    std::string id;
    TRY(change([&, now = now()](VaultData& content) -> Result<Edited> {
        // Must not be used after take_up_earlier_try(), which may remove the entry it refers to.
        auto& entry =
            *TRY(input.id.empty() ? add_entry(content, now) : find_entry(content.entries, input.id));
        fill(entry, input, now);
        if (shared_from) {
            entry.sharedFrom = std::move(shared_from);
            entry.sharedFrom->at = now;
        }
        id = entry.id;
        // The id given back may be that of an earlier try whose save failed, not the one just
        // made.
        if (input.id.empty())
            saving_.insert(id = take_up_earlier_try(content, failed_));
        else if (failed_.erase(id)) // tried again by its id
            saving_.insert(id);
        return Edited::Yes;
    }));
    return id;
}

Result<> Vault::delete_entry(std::string_view id)
{
    return change([&](VaultData& content) -> Result<Edited> {
        if (!std::erase_if(content.entries, [&](const VaultEntry& entry) { return entry.id == id; }))
            return rejected(404);
        return Edited::Yes;
    });
}

// More lenient than save_entry(): a missing title is taken from the address, and an unreadable
// two-factor secret is dropped while the rest of the login is kept.
Result<std::size_t> Vault::import(std::vector<EntryInput> inputs)
{
    for (auto& input : inputs) {
        if (!has_title(input))
            input.title = input.url;
        if (has_unreadable_totp(input))
            input.totp = {};
    }
    std::size_t taken = 0;
    Result<> stopped; // what came before it is saved all the same
    TRY(change([&, now = now()](VaultData& content) {
        for (const auto& input : inputs) {
            // Still no title, so there was no usable address either. It is passed over and not
            // counted.
            if (!has_title(input))
                continue;
            // With 19,998 entries and five new logins, two are added, the third finds the vault
            // full and the loop ends. The two are saved, and the caller gets the error and not the
            // count.
            auto entry = add_entry(content, now);
            if (!entry) {
                stopped = std::unexpected(entry.error());
                break;
            }
            fill(**entry, input, now);
            saving_.insert(take_up_earlier_try(content, failed_));
            ++taken;
        }
        return taken > 0 ? Edited::Yes : Edited::No;
    }));
    TRY(stopped);
    return taken;
}

// The newest record stands first, so the cut at 100 drops the oldest. A record with the same id is
// replaced; one without an id replaces none.
Result<> Vault::record_share_sent(std::string_view entry_id, SentTo record)
{
    return change([&](VaultData& content) -> Result<Edited> {
        auto& records = TRY(find_entry(content.entries, entry_id))->sharedWith;
        if (!record.id.empty())
            std::erase_if(records, [&](const SentTo& earlier) { return earlier.id == record.id; });
        records.insert(records.begin(), std::move(record));
        records.resize(std::min(records.size(), most_share_records));
        return Edited::Yes;
    });
}

Result<> Vault::forget_share(std::string_view share_id)
{
    // An empty id would match every record that the service gave no id for.
    if (share_id.empty())
        return {};
    // Looks through all entries, since only the share's id is known. An id that is not found is no
    // error and counts as no edit.
    return change([&](VaultData& content) {
        std::size_t forgotten = 0;
        for (auto& entry : content.entries)
            forgotten +=
                std::erase_if(entry.sharedWith, [&](const SentTo& sent) { return sent.id == share_id; });
        return forgotten > 0 ? Edited::Yes : Edited::No;
    });
}

}
