/*
 * Installs, updates and removes add-ons at the page's request, and passes an add-on's own requests
 * on to the service. An installation goes through a fixed chain: the catalogue entry is checked,
 * the package downloaded and its signature and contents compared with the entry, and only then is
 * it stored, so a failure on the way leaves the installed version as it was. The service is
 * reached for an add-on only if its path stays below that add-on's own part of the address space.
 * Changes to what is installed are announced by an event.
 */
#include <algorithm>

#include <fmt/format.h>

#include "api/download.h"
#include "base/text.h"
#include "base/time.h"
#include "base/version.h"
#include "core/commands.h"
#include "crypto/trusted_keys.h"
#include "modules/catalog.h"
#include "modules/modules.h"

namespace pexlo {

namespace {

// 64 << 20 is 67,108,864 bytes, or 64 MiB; a package of exactly that size is still accepted.
constexpr std::uint64_t largest_package = 64 << 20;

std::unexpected<Error> not_installed(const CatalogEntry& entry, std::string_view reason)
{
    return said(fmt::format("{} was not installed: {}.", entry.name, reason));
}

Result<> check_entry(const Core& core, const CatalogEntry& entry)
{
    // The file name must follow from id and version, as "notes-1.2.0.pmod" does for notes 1.2.0.
    // It becomes part of the download path, so the catalogue cannot point elsewhere with it.
    if (!parse_version(entry.version) || entry.file != entry.id + "-" + entry.version + ".pmod" ||
        entry.size > largest_package)
        return not_installed(entry, "its entry in the catalogue is faulty");
    if (!is_compatible(core, entry))
        return not_installed(entry, "it needs a newer Pexlo");
    return {};
}

// It would be signed as well, and bring back the faults that were mended since.
Result<> check_is_no_older(const Core& core, const CatalogEntry& entry)
{
    auto installed = core.modules->snapshot();
    // An equal version passes, so an add-on can be installed over itself.
    if (auto here = installed.find(entry.id);
        here != installed.end() && parse_version(entry.version) < parse_version(here->second.version))
        return not_installed(entry, "it is older than the version that you have");
    return {};
}

Result<Bytes> download_package(Core& core, const CatalogEntry& entry)
{
    // The total comes from the entry, not from the second number that the download reports.
    auto tell = [&](std::uint64_t received, std::uint64_t) {
        core.emit(events::module_progress,
                  ModuleProgress{.id = entry.id, .received = received, .total = entry.size});
    };
    // Progress is told in about fifty steps: for 1,000,000 bytes the step is 20,001. The added 1
    // keeps it above zero for packages of fewer than 50 bytes.
    auto bytes = download(
        *core.api, {.from = (entry.staff ? "/app/modules/staff/files/" : "/modules/files/") + entry.file,
                    .most_bytes = entry.size,
                    .sha256 = entry.sha256,
                    .with_token = entry.staff,
                    .on_progress = tell,
                    .progress_step = entry.size / 50 + 1});
    // Covers a download that came up short and one refused with 413. It has to stand before the
    // next test, which would report the 413 as a plain refusal.
    if (bytes ? bytes->size() != entry.size : bytes.error() == rejected(413).error())
        return not_installed(entry, "the download does not have the size that was announced");
    if (!bytes && bytes.error().kind() == Error::Kind::Rejected)
        return not_installed(entry, "the service did not hand it out");
    return bytes;
}

// The catalogue is not signed, the package is: what that says of itself counts.
Result<ModulePackage> open_package(const crypto::MinisignKey& key, const CatalogEntry& entry,
                                   std::string_view bytes)
{
    // The signature is checked over the raw bytes before any of them is parsed.
    if (!key.signed_bytes(base64_decode(entry.signature).value_or(""), bytes))
        return not_installed(entry, "the download does not carry Pexlo's signature");
    auto package = from_json<ModulePackage>(bytes);
    if (!package || package->format != 1)
        return not_installed(entry, "this Pexlo cannot read its package");
    // The signature proves where a package comes from, not that it is the one asked for. Without
    // this comparison another signed add-on, or an older version of this one, could be stored
    // under the id.
    if (package->id != entry.id || package->version != entry.version)
        return not_installed(entry, "the download is another add-on or another version");
    // The script must be there and decode as base64; other files are not looked at here.
    auto script = package->files.find("index.js");
    if (script == package->files.end() || !base64_decode(script->second))
        return not_installed(entry, "its package has no page");
    return *std::move(package);
}

Result<> module_install(Core& core, std::string id)
{
    if (!is_module_id(id))
        return rejected(400);
    // Fetched first, so that a missing key ends the installation before anything is downloaded.
    auto key = TRY(crypto::update_key());
    // Noted before the requests, which take time. If the add-on was there now and is gone after
    // the download, somebody removed it meanwhile, and storing the update would bring it back.
    bool replaces = core.modules->is_installed(id);
    auto entries = TRY(fetch_module_catalog(core));
    auto entry = std::ranges::find(entries, id, &CatalogEntry::id);
    if (entry == entries.end())
        return said("This add-on is not on offer.");
    TRY(check_entry(core, *entry));
    TRY(check_is_no_older(core, *entry));
    auto bytes = TRY(download_package(core, *entry));
    auto package = TRY(open_package(key, *entry, bytes));
    if (replaces && !core.modules->is_installed(id))
        return not_installed(*entry, "it was removed while its update was on the way");
    // Version, name, icon and needs come from the signed package. The staff mark comes from the
    // entry, as it depends on which list offered it.
    TRY(core.modules->keep(id,
                           {.version = package.version,
                            .name = package.name,
                            .icon = package.icon,
                            .needs = package.needs,
                            .installedAt = unix_to_rfc3339_utc(core.clock->unix_seconds()),
                            .staff = entry->staff},
                           bytes));
    // Where this fails, the next look at the catalogue makes up for it.
    if (account_may_know(id, entry->staff))
        enable_for_account(core, id);
    core.emit(events::modules_changed);
    return {};
}

Result<> module_remove(Core& core, std::string id)
{
    // Refused only if the id is malformed and also not installed, so an add-on stored under an odd
    // id can still be removed.
    if (!is_module_id(id) && !core.modules->is_installed(id))
        return rejected(400);
    TRY(core.modules->remove(id));
    core.emit(events::modules_changed);
    return {};
}

// Chat windows and the overlay may ask too, and must not reach the account this way.
bool is_path_of(std::string_view module, std::string_view path)
{
    // For "notes" the path "/app/notes/list?x=1" leaves "/list" and passes, while "/app/notes2"
    // leaves "2" and is refused, since it belongs to another add-on.
    auto own = fmt::format("/app/{}", module);
    if (!path.starts_with(own) || !std::ranges::all_of(path, [](char c) { return c > ' ' && c < 0x7f; }))
        return false;
    // Only the part before the question mark is searched for detours; the query may contain them.
    // Lower case lets "%2E" be found as "%2e".
    auto rest = ascii_lower(path.substr(0, path.find('?')).substr(own.size()));
    if (!rest.empty() && !rest.starts_with('/'))
        return false;
    // Plain and percent-encoded ways to climb out of the folder or to hide a separator, which the
    // test of the beginning alone would let through.
    constexpr std::string_view detours[] = {"..", "//", "\\", "%2e", "%2f", "%5c"};
    return std::ranges::none_of(detours, [&](auto detour) { return rest.contains(detour); });
}

Result<json> module_api(Core& core, std::string module, std::string method, std::string path,
                        std::optional<json> body)
{
    // Asked before the arguments are looked at, so its refusal takes precedence over the 400
    // below.
    TRY(core.modules->require(module));
    constexpr std::string_view methods[] = {"GET", "POST", "PUT", "PATCH", "DELETE"};
    if (std::ranges::find(methods, method) == std::end(methods) || !is_module_id(module) ||
        !is_path_of(module, path))
        return rejected(400);
    // Unlike the catalogue's requests, this one signs the person out if the service answers that
    // the token is not accepted.
    return core.api->fetch<json>({.unauthorized = Unauthorized::SignsOut,
                                  .method = std::move(method),
                                  .path = std::move(path),
                                  .body = body ? RequestBody(*body) : RequestBody(),
                                  .explained = refusals});
}

}

void add_module_commands(Commands& commands)
{
    // These are the names by which a call finds its function, so they have to match what the page
    // sends.
    commands.add("module_api", module_api);
    commands.add("module_catalog", module_catalog);
    commands.add("module_install", module_install);
    commands.add("module_installed", module_installed);
    commands.add("module_remove", module_remove);
}

}
