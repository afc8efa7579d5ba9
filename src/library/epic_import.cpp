/*
 * Carries one sign-in at Epic through to games in the library. sign_in opens the store's window,
 * whose callback hands the code through core_.run to import; import_games then trades it for an
 * EpicSession, reads the records page by page, looks up names, asks for the hours, closes the
 * session and writes the result. EpicSession does the talking, while owned_games joins its answers
 * with the launcher's cache and sends no request. busy_ admits one import at a time, code_taken_
 * tells a finished sign-in from an abandoned window, and report tells the page how far things are.
 */
#include "library/epic_import.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <set>

#include "api/client.h"
#include "base/text.h"
#include "base/time.h"
#include "core/app_state.h"
#include "library/commands.h"
#include "library/epic_sign_in.h"
#include "library/launchers/epic_catalog.h"
#include "library/library.h"
#include "shell/shell.h"

namespace pexlo {

namespace {

constexpr std::string_view account_service = "https://account-public-service-prod.ol.epicgames.com",
                           library_service = "https://library-service.live.use1a.on.epicgames.com",
                           catalogue_service = "https://catalog-public-service-prod06.ol.epicgames.com";

constexpr std::string_view last_import = "epic_import"; // in the store
// Both loops of requests end at these bounds even if there is more to ask for. With 40 items a
// lookup, 300 lookups cover at most 12000 items.
constexpr int most_pages = 60, most_lookups = 300;
constexpr std::size_t items_a_lookup = 40;
constexpr Milliseconds between_requests{120};

struct OwnedRecord {
    std::string space, item,
        app;                // the store's namespace, the item in its catalogue, the launcher's name of it
    bool for_import = true; // no asset of the engine's shop and nothing unpublished
};

using PlayedMinutes = std::map<std::string, std::int64_t>; // by app
using Catalogue = std::map<std::string, EpicCatalogItem>;

// One import's talk with the store, which ends with its session.
class EpicSession {
public:
    static Result<EpicSession> open(Core& core, std::string_view code);

    Result<std::vector<OwnedRecord>> owned_records();
    Catalogue look_up(const std::vector<OwnedRecord>& records, const Catalogue& known);
    std::optional<PlayedMinutes> played_minutes();
    // No destructor does this, so whoever opened the session must call it, also after a request
    // that failed.
    void close();

private:
    EpicSession(Core& core, Secret token, std::string account)
        : core_(core), token_(std::move(token)), account_(std::move(account))
    {}
    std::optional<HttpAnswer> ask(std::string url, std::string method = "GET");

    Core& core_;
    Secret token_;
    std::string account_;
};

HttpRequest request_to(std::string method, std::string url)
{
    HttpRequest request;
    request.method = std::move(method);
    request.url = std::move(url);
    request.time_out = Seconds(25);
    return request;
}

// What a failed answer of the store means; nothing for a good one.
Result<> check(const std::optional<HttpAnswer>& answer)
{
    // No answer at all and a server error are told alike. Any other status outside 200 to 299
    // keeps its number, as in "epic:refused:403".
    if (!answer || answer->status >= 500)
        return word("epic:offline");
    if (answer->status < 200 || answer->status > 299)
        return word("epic:refused:" + std::to_string(answer->status));
    return {};
}

Result<EpicSession> EpicSession::open(Core& core, std::string_view code)
{
    auto client = epic_client();
    if (!client)
        return word("epic:unexpected");
    auto request = request_to("POST", std::string(account_service) + "/account/api/oauth/token");
    request.headers = {
        {"Authorization", "Basic " + base64_encode(client->id + ":" + std::string(client->secret.reveal()))},
        {"Content-Type", "application/x-www-form-urlencoded"}};
    request.body = form_encode(
        {{"grant_type", "authorization_code"}, {"code", std::string(code)}, {"token_type", "eg1"}});
    auto answer = core.api->http().send(std::move(request));
    // Must come before check, which would turn this status into "epic:refused:400" and hide that
    // the code itself was not accepted.
    if (answer && answer->status == 400)
        return word("epic:bad-code");
    TRY(check(answer));
    auto reply = read_json(answer->body);
    auto token = json_get_str(reply, "access_token"), account = json_get_str(reply, "account_id");
    // The body carries the token as plain text. It is wiped only here because the reply had to be
    // parsed from it first.
    wipe(answer->body);
    if (!token || !account)
        return word("epic:unexpected");
    return EpicSession(core, Secret(*std::move(token)), *std::move(account));
}

std::optional<HttpAnswer> EpicSession::ask(std::string url, std::string method)
{
    auto request = request_to(std::move(method), std::move(url));
    request.headers = {{"Authorization", "Bearer " + std::string(token_.reveal())}};
    return core_.api->http().send(std::move(request));
}

// The token is a part of the path, so it is encoded: "secret/token" becomes "secret%2Ftoken" and
// adds no slash. The answer is ignored, as the import's outcome does not hang on it.
void EpicSession::close()
{
    (void)ask(std::string(account_service) + "/account/api/oauth/sessions/kill/" +
                  url_encode(token_.reveal()),
              "DELETE");
}

std::optional<OwnedRecord> read_record(const json& record)
{
    auto space = json_get_str(record, "namespace"), item = json_get_str(record, "catalogItemId"),
         app = json_get_str(record, "appName");
    // Without one of these the record cannot be matched to a game; owned_records passes over it
    // and keeps the rest of the page.
    if (!space || !item || !app)
        return std::nullopt;
    bool for_import = *space != "ue" && json_get_str(record, "sandboxType").value_or("") != "PRIVATE";
    return OwnedRecord{*std::move(space), *std::move(item), *std::move(app), for_import};
}

Result<std::vector<OwnedRecord>> EpicSession::owned_records()
{
    std::vector<OwnedRecord> records;
    std::optional<std::string> cursor;
    for (int page = 0; page < most_pages; ++page) {
        // The first page is asked for at once. A wait that returns false fails the whole list, so
        // a part of it is not taken for all that the account owns.
        if (page > 0 && !core_.clock->wait(between_requests))
            return word("epic:offline");
        NamedTexts query = {{"includeMetadata", "true"}, {"platform", "Windows"}};
        if (cursor)
            query.emplace_back("cursor", *cursor);
        auto answer = ask(std::string(library_service) + "/library/api/public/items?" + form_encode(query));
        TRY(check(answer));
        auto reply = read_json(answer->body);
        if (!reply.is_object() || !reply.contains("records") || !reply["records"].is_array())
            return word("epic:unexpected");
        for (const auto& record : reply["records"])
            if (auto read = read_record(record))
                records.push_back(*std::move(read));
        auto next = reply.contains("responseMetadata") ? json_get_str(reply["responseMetadata"], "nextCursor")
                                                       : std::nullopt;
        // The same cursor twice would bring the same page until most_pages is reached, so it ends
        // the list just as a missing one does.
        if (!next || next == cursor)
            break;
        cursor = std::move(next);
    }
    return records;
}

// Holds for 1 to 64 letters, digits, "-" or "_". Names of any other form are not sent to the
// catalogue, so such an item can get its title only from the launcher's cache.
bool is_catalogue_name(std::string_view text)
{
    return !text.empty() && text.size() <= 64 &&
           std::ranges::all_of(text, [](char c) { return is_ascii_alphanumeric(c) || c == '-' || c == '_'; });
}

// What the launcher's own cache does not know. A lookup that fails costs only its games their names.
Catalogue EpicSession::look_up(const std::vector<OwnedRecord>& records, const Catalogue& known)
{
    // The address of a lookup names one namespace, hence the grouping. 85 items of one namespace
    // take three lookups, of 40, 40 and 5.
    std::map<std::string, std::vector<std::string>> wanted; // items by namespace
    for (const auto& record : records)
        if (record.for_import && !known.contains(record.item) && is_catalogue_name(record.space) &&
            is_catalogue_name(record.item))
            wanted[record.space].push_back(record.item);

    Catalogue found;
    int lookups = 0;
    for (const auto& [space, items] : wanted)
        for (std::size_t begin = 0; begin < items.size(); begin += items_a_lookup) {
            // Unlike owned_records, stopping early is no failure here: what was found so far still
            // gives those games their names.
            if (lookups == most_lookups || (lookups > 0 && !core_.clock->wait(between_requests)))
                return found;
            ++lookups;
            NamedTexts query;
            for (auto i = begin; i < std::min(items.size(), begin + items_a_lookup); ++i)
                query.emplace_back("id", items[i]);
            query.insert(query.end(),
                         {{"includeMainGameDetails", "true"}, {"country", "US"}, {"locale", "en-US"}});
            auto answer = ask(std::string(catalogue_service) + "/catalog/api/shared/namespace/" +
                              url_encode(space) + "/bulk/items?" + form_encode(query));
            if (check(answer))
                for (auto& [id, item] : parse_epic_bulk_items(read_json(answer->body)))
                    found.insert_or_assign(id, std::move(item));
        }
    return found;
}

std::optional<PlayedMinutes> EpicSession::played_minutes()
{
    auto answer = ask(std::string(library_service) + "/library/api/public/playtime/account/" +
                      url_encode(account_) + "/all");
    // Nothing means that the hours could not be read, an empty map that none were counted; the
    // import's summary tells the two apart.
    if (!check(answer))
        return std::nullopt;
    auto reply = read_json(answer->body);
    if (!reply.is_array())
        return std::nullopt;
    PlayedMinutes played;
    for (const auto& entry : reply) {
        auto app = json_get_str(entry, "artifactId");
        if (!app || !entry.contains("totalTime") || !entry["totalTime"].is_number())
            continue;
        // Seconds become whole minutes, rounded down: 3600 gives 60, while 59 gives 0 and is left
        // out. The upper bound is tested before the cast, which has no defined result for a number
        // that does not fit.
        double minutes = std::floor(entry["totalTime"].get<double>() / 60);
        if (minutes >= 1 && minutes < 1e12)
            played.insert_or_assign(*std::move(app), static_cast<std::int64_t>(minutes));
    }
    return played;
}

struct OwnedList {
    std::vector<EpicOwnedGame> games;
    std::uint64_t unnamed = 0;
};

OwnedList owned_games(const std::vector<OwnedRecord>& records, const Catalogue& looked_up,
                      const EpicCatalogMaps& cache, const PlayedMinutes& played)
{
    OwnedList list;
    // Positions in list.games, which hold only while games are appended and not moved.
    std::map<std::string, std::size_t> by_app;
    // An app without a catalogue item raises the count of unnamed ones; an item that is no game is
    // dropped without being counted.
    auto add = [&](const std::string& app, const EpicCatalogItem* item) {
        if (!item)
            ++list.unnamed;
        else if (item->is_game) {
            by_app.emplace(app, list.games.size());
            list.games.push_back({app, item->title, std::nullopt, item->art_url});
        }
    };
    auto find = [](const Catalogue& items, const std::string& key) {
        auto found = items.find(key);
        return found == items.end() ? nullptr : &found->second;
    };

    for (const auto& record : records) {
        // Of several records with one app, the first that became a game stands.
        if (!record.for_import || by_app.contains(record.app))
            continue;
        // A fresh answer goes before the cache. look_up skipped what the cache knows by id, so for
        // those items the second search is the one that finds the title.
        const auto* item = find(looked_up, record.item);
        add(record.app, item ? item : find(cache.by_id, record.item));
    }
    // An app with hours but no game from the records gets a second chance through the cache, by
    // app this time. If that gives no game either, its minutes are dropped.
    for (const auto& [app, minutes] : played) {
        if (!by_app.contains(app))
            add(app, find(cache.by_app, app));
        if (auto owned = by_app.find(app); owned != by_app.end())
            list.games[owned->second].played_minutes = minutes;
    }
    // Has to come last, since sorting moves the games and by_app would then point at the wrong
    // ones. Capitals do not count, and equal titles keep their order.
    std::ranges::stable_sort(list.games, {}, [](const EpicOwnedGame& game) { return to_lower(game.title); });
    return list;
}

Result<> epic_login(Core& core)
{
    return core.library->epic.sign_in();
}

}

bool EpicImport::is_possible() const
{
    return epic_client().has_value();
}

Result<> EpicImport::sign_in()
{
    if (busy_)
        return word("epic:busy");
    // Reset before the window opens, or a code from an earlier sign-in would keep
    // sign_in_window_closed from reporting "cancelled".
    code_taken_ = false;
    auto client = epic_client();
    // import waits for many requests and destroys the window that calls this, so it is handed to
    // core_.run instead of running inside the window's callback.
    auto on_code = [this](std::string code) { core_.run([this, code = std::move(code)] { import(code); }); };
    if (!client)
        return said("This build of Pexlo has no client id from Epic, so it cannot read Epic accounts.");
    if (!open_epic_window(core_, *client, on_code))
        return word("epic:window");
    report("signing-in");
    return {};
}

void EpicImport::sign_in_window_closed()
{
    if (!code_taken_)
        report("cancelled");
}

void EpicImport::import(std::string_view text)
{
    // Set before the window is destroyed: sign_in_window_closed must find it true, or it would
    // report an import under way as cancelled.
    code_taken_ = true;
    if (auto window = core_.shell.find(epic_window))
        window->destroy();
    report("reading");
    auto code = epic_code_from_text(text);
    if (!code)
        return report("failed", std::nullopt, "epic:bad-code");
    // Testing and setting in one step lets only one of two imports through. The one turned away
    // leaves the flag alone, as it belongs to the other.
    if (busy_.exchange(true))
        return report("failed", std::nullopt, "epic:busy");
    auto summary = import_games(*code);
    // Cleared before the report, so that a page which hears of the end can start a new sign-in at
    // once.
    busy_ = false;
    if (summary)
        report("done", *summary);
    else
        report("failed", std::nullopt, summary.error().text());
}

Result<ImportSummary> EpicImport::import_games(std::string_view code)
{
    // Noted before the first request, because the person may sign out or change accounts while the
    // store answers; write_for is given this one at the end.
    int account = core_.library->account();
    EpicCatalogMaps cache;
    // Without the launcher's file both maps stay empty, and each title has to come from look_up.
    if (auto file = read_epic_catcache(core_.system))
        cache = epic_catalog_app_ids(*file);

    auto session = TRY(EpicSession::open(core_, code));
    // A failure is kept here and returned only after close, since returning at once would leave
    // the session open at the store.
    auto records = session.owned_records();
    Catalogue looked_up;
    std::optional<PlayedMinutes> played;
    if (records) {
        looked_up = session.look_up(*records, cache.by_id);
        played = session.played_minutes();
    }
    session.close();

    // Unread hours count as none here: the games are still imported, only without minutes.
    auto owned = owned_games(TRY(std::move(records)), looked_up, cache, played.value_or(PlayedMinutes()));
    auto now = core_.clock->unix_seconds();
    auto counts = TRY(core_.library->write_for(account, [&]() -> Result<EpicImportCounts> {
        // The note of the last import is written only once the games are in, so a failed import
        // leaves the earlier note as it was.
        auto imported = TRY(core_.store->import_epic_owned(owned.games, now));
        (void)core_.store->keep(last_import, EpicState{unix_to_rfc3339_utc(now), imported.games});
        return imported;
    }));
    // Sent after the write has succeeded, so that whoever reads the store on hearing them finds
    // the new games.
    core_.emit(events::library_changed);
    core_.emit(events::app_changed);
    core_.library->games_added.emit();
    return ImportSummary{counts.games, counts.with_hours, played.has_value(), owned.unnamed};
}

EpicState EpicImport::last() const
{
    return core_.store->record<EpicState>(last_import);
}

void EpicImport::report(std::string_view stage, std::optional<ImportSummary> summary,
                        std::optional<std::string> error)
{
    core_.emit(events::epic_state, EpicImportStatus{std::string(stage), summary, std::move(error)});
}

void add_epic_commands(Commands& commands)
{
    commands.add("epic_login", epic_login);
}

}
