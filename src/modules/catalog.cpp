/*
 * Puts together the add-ons that the service offers, those installed here and those the account
 * has enabled, and turns them into rows for the page. The full list asks the service first and
 * takes its snapshot of the installed ones afterwards; the short list is made from the snapshot
 * alone and leaves requests to jobs. Both also tell the account about installed add-ons it does
 * not have yet, leaving out the ones that account_may_know() holds back. Looking at the staff's
 * offer can remove add-ons from this PC, so fetching the catalogue is not a mere read.
 */
#include "modules/catalog.h"

#include <algorithm>

#include "api/client.h"
#include "base/text.h"
#include "base/version.h"
#include "modules/modules.h"

namespace pexlo {

namespace {

using Ids = std::vector<std::string>;

template <class Entry>
bool lists(const std::vector<Entry>& entries, const std::string& id)
{
    return std::ranges::find(entries, id, &Entry::id) != entries.end();
}

// None of these requests signs out: they are made beside what the person does, and not everybody is staff.

Result<ModuleCatalog> fetch_offered(Core& core)
{
    // Sent without the token, so this list does not depend on who is signed in.
    return core.api->fetch<ModuleCatalog>(
        {.unauthorized = Unauthorized::IsRejected, .path = "/modules/catalog.json", .with_token = false});
}

Result<ModuleCatalog> fetch_offered_to_staff(Core& core)
{
    auto catalog = TRY(core.api->fetch<ModuleCatalog>(
        {.unauthorized = Unauthorized::IsRejected, .path = "/app/modules/staff", .time_out = Seconds(10)}));
    // The mark is set here, by which request brought the entry. The download later picks its path
    // by it and decides whether to send the token.
    for (auto& module : catalog.modules)
        module.staff = true;
    return catalog;
}

Result<AccountModules> fetch_enabled(Core& core)
{
    return core.api->fetch<AccountModules>(
        {.unauthorized = Unauthorized::IsRejected, .path = "/app/modules", .time_out = Seconds(5)});
}

// Only an answer takes add-ons away: a service that cannot be reached has said nothing about them.
std::vector<CatalogEntry> check_staff_modules(Core& core)
{
    auto offered = fetch_offered_to_staff(core);
    if (!offered)
        return {};
    Ids allowed;
    for (const auto& entry : offered->modules)
        allowed.push_back(entry.id);
    // An answer with an empty list counts as an answer: then no staff add-on is allowed any more.
    // The event goes out only if something was removed.
    if (core.modules->prune(allowed))
        core.emit(events::modules_changed);
    return std::move(offered->modules);
}

void enable_missing_modules(Core& core, const Ids& ids, const AccountModules& account)
{
    // One request for each missing id: with {a, b} installed and {a} in the account, only b is
    // sent. A failed one is dropped and does not stop the others.
    for (const auto& id : ids)
        if (!lists(account.modules, id))
            enable_for_account(core, id);
}

// In the order of the rows.
Ids ids_for_account(const std::vector<ModuleView>& rows, const Modules::Installed& installed)
{
    Ids ids;
    // at() finds its entry because a row has `installed` set only if its id is in the snapshot it
    // was made from. Both arguments must therefore come from the same snapshot.
    for (const auto& row : rows)
        if (row.installed && account_may_know(row.id, installed.at(row.id).staff))
            ids.push_back(row.id);
    return ids;
}

ModuleView row_of(const Core& core, const CatalogEntry& entry, const Modules::Installed& installed)
{
    ModuleView row{.id = entry.id,
                   .name = entry.name,
                   .description = entry.description,
                   .icon = entry.icon,
                   .version = entry.version,
                   .size = entry.size,
                   .compatible = is_compatible(core, entry),
                   .needs = entry.needs};
    if (auto here = installed.find(entry.id); here != installed.end()) {
        row.installed = here->second.version;
        // Compared as parsed versions, since as text 1.10.0 would sort before 1.9.0.
        row.update = parse_version(entry.version) > parse_version(here->second.version);
    }
    return row;
}

std::vector<ModuleView> rows_of(const Core& core, const std::vector<CatalogEntry>& entries,
                                const Modules::Installed& installed)
{
    std::vector<ModuleView> rows;
    for (const auto& entry : entries)
        rows.push_back(row_of(core, entry, installed));
    // Installed add-ons that are not on offer still get a row, after the offered ones and from
    // their stored facts, so that they can be seen and removed. Both versions are the installed
    // one, so no update shows.
    for (const auto& [id, facts] : installed)
        if (!lists(entries, id))
            rows.push_back({.id = id,
                            .name = facts.name,
                            .icon = facts.icon,
                            .version = facts.version,
                            .installed = facts.version,
                            .compatible = true,
                            .needs = facts.needs});
    return rows;
}

}

Result<std::vector<CatalogEntry>> fetch_module_catalog(Core& core)
{
    // Without the public list the whole call fails, while a missing staff list merely adds
    // nothing. An id in both lists keeps its public entry.
    auto entries = TRY(fetch_offered(core)).modules;
    for (auto& entry : check_staff_modules(core))
        if (!lists(entries, entry.id))
            entries.push_back(std::move(entry));
    return entries;
}

bool account_may_know(std::string_view id, bool staff)
{
    return !staff && id != "vault";
}

void enable_for_account(Core& core, std::string_view id)
{
    (void)core.api->send({.unauthorized = Unauthorized::IsRejected,
                          .method = "PUT",
                          .path = "/app/modules/" + url_encode(id),
                          .time_out = Seconds(5)});
}

bool is_compatible(const Core& core, const CatalogEntry& entry)
{
    // An entry that names no least version fits every program; one whose least version cannot be
    // read fits none.
    auto least = parse_version(entry.minApp);
    return entry.minApp.empty() || (least && least <= parse_version(core.version));
}

Result<std::vector<ModuleView>> module_catalog(Core& core)
{
    auto entries = TRY(fetch_module_catalog(core));
    auto account = fetch_enabled(core);
    // Taken after the catalogue was fetched, because that may have removed staff add-ons, which
    // would otherwise still appear as installed.
    auto installed = core.modules->snapshot();
    auto rows = rows_of(core, entries, installed);
    if (!account)
        return rows;
    // Marks what the account has enabled but this PC lacks. Without an answer about the account
    // the rows went back above, with this left unset.
    for (auto& row : rows)
        row.elsewhere = !row.installed && lists(account->modules, row.id);
    // The job gets its own ids and account, as it may run after this function has returned.
    core.run([&core, ids = ids_for_account(rows, installed), account = *account] {
        enable_missing_modules(core, ids, account);
    });
    return rows;
}

std::vector<ModuleView> module_installed(Core& core)
{
    auto installed = core.modules->snapshot();
    // With no entries given, the rows are just the installed add-ons, so the page need not wait
    // for the service.
    auto rows = rows_of(core, {}, installed);
    if (!core.api->has_token())
        return rows;
    bool has_staffs = std::ranges::any_of(installed, [](auto& module) { return module.second.staff; });
    // exchange() lets the first caller through and turns later ones away. It stands after the &&
    // so that the check is not used up while no staff add-on is installed.
    if (has_staffs && !core.modules->staff_checked.exchange(true))
        core.run([&core] { check_staff_modules(core); });
    auto ids = ids_for_account(rows, installed);
    if (!ids.empty() && !core.modules->account_told.exchange(true))
        core.run([&core, ids] {
            // If the account's list cannot be fetched, an empty one takes its place and each id is
            // sent.
            enable_missing_modules(core, ids, fetch_enabled(core).value_or(AccountModules()));
        });
    return rows;
}

}
