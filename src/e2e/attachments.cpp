#include "e2e/attachments.h"

#include <algorithm>

#include "api/interruption.h"
#include "api/requests.h"
#include "base/text.h"
#include "core/side_by_side.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr std::string_view file_rows = "e2e.file.";
constexpr Seconds kept_for = Hours(100 * 24);

constexpr Milliseconds recent = Minutes(5); // of a game's card

std::string file_row(std::string_view id)
{
    return std::string(file_rows).append(id);
}

// `change` gives the new record, or none to leave it as it is.
template <class Change>
Result<> change_record(const Stay& stay, std::string_view id, Change change)
{
    Result<> written;
    TRY(stay.keep([&](HeldKeys&) {
        if (std::optional<FileEntry> record = change(load_sealed_file_record(stay.core, id)))
            written = stay.core.store->keep(file_row(id), *record);
    }));
    return written;
}

Result<> save_sealed_file_record(const Stay& stay, std::string_view id, FileCandidate candidate)
{
    auto now = stay.core.clock->unix_seconds();
    return change_record(stay, id, [&](std::optional<FileEntry> stored) {
        return add_sealed_file_entry(std::move(stored), std::move(candidate), now);
    });
}

// The service never learns the name of the file.
Result<ChatFile> upload(Core& core, Bytes sealed)
{
    static constexpr int explained[] = {400};
    auto file = core.api->fetch<ChatFile>({.unauthorized = Unauthorized::SignsOut,
                                           .method = "POST",
                                           .path = "/app/messages/files",
                                           .query = {{"name", "sealed.bin"}, {"sealed", "true"}},
                                           .body = RequestBody::bytes(std::move(sealed)),
                                           .time_out = Minutes(30),
                                           .explained = explained});
    if (!file && file.error() == rejected(413).error())
        return said("That file is larger than your plan allows.");
    return file;
}

}

std::optional<FileEntry> load_sealed_file_record(Core& core, std::string_view id)
{
    return core.store->record<std::optional<FileEntry>>(file_row(id));
}

void update_sealed_file_record(Core& core, std::string_view id, const FileCandidate& that_opened_it)
{
    if (that_opened_it.verified)
        return;
    (void)change_record(Stay(core), id, [&](std::optional<FileEntry> stored) {
        return stored ? mark_sealed_file_entry_verified(*std::move(stored), that_opened_it) : std::nullopt;
    });
}

void purge_old_sealed_file_records(Core& core)
{
    Stay stay(core);
    auto limit = core.clock->unix_seconds() - kept_for.count();
    auto is_old = [&](std::string_view text) {
        auto record = from_json<FileEntry>(text);
        return !record || record->at < limit;
    };
    for (const auto& row : core.store->kv_prefix(file_rows))
        if (is_old(row.second))
            (void)stay.keep([&](HeldKeys&) {
                if (core.store->kv_get(row.first) == row.second) // Else a message has just brought it anew.
                    (void)core.store->kv_delete(row.first);
            });
}

Result<ChatFile> upload_sealed_chat_file(Core& core, std::string file_name, Bytes content)
{
    Stay stay(core);
    TRY(ensure_e2e_keys(core));
    std::string mime(TRY(check_attachment(file_name, content)));
    auto key = TRY(new_stream_key());
    auto size = static_cast<std::int64_t>(content.size());
    auto sealed = TRY(seal_file_stream(key, content));
    Bytes().swap(content); // A large file is not held twice for as long as the upload takes.

    auto stored = TRY(upload(core, std::move(sealed)));
    TRY(save_sealed_file_record(
        stay, stored.id,
        {Secret(base64_encode(key.key.reveal())), base64_encode(key.prefix), file_name, mime, size, true}));
    return ChatFile{std::move(stored.id), std::move(file_name), mime, size, is_picture_mime(mime)};
}

Result<Bytes> open_chat_file(Core& core, std::string_view id, std::size_t limit)
{
    bool sealed = load_sealed_file_record(core, id).has_value();
    auto answer = core.api->ask({.unauthorized = Unauthorized::SignsOut,
                                 .path = "/app/messages/files/" + url_encode(id),
                                 .time_out = Minutes(30),
                                 .most_bytes = sealed ? sealed_file_size(limit) : limit});
    if (!answer)
        return is_interruption(answer.error()) ? offline() : std::unexpected(answer.error());
    return open_downloaded_file(core, id, std::move(answer->body));
}

Result<Bytes> open_downloaded_file(Core& core, std::string_view id, Bytes downloaded)
{
    auto record = load_sealed_file_record(core, id);
    if (!record)
        return downloaded;
    auto candidates = box_record(*std::move(record));
    auto opened = open_sealed_file(candidates, downloaded);
    if (!opened)
        return said("That file could not be opened - it may have been damaged on the way.");
    update_sealed_file_record(core, id, opened->candidate);
    return std::move(opened->content);
}

Result<std::vector<SealedFile>> attached_files(Core& core, const std::vector<std::string>& ids)
{
    std::vector<SealedFile> files;
    for (const auto& id : ids) {
        auto record = load_sealed_file_record(core, id);
        if (!record)
            return said("A file you attached is no longer ready. Attach it again.");
        files.push_back(
            {id, record->name, record->mime, record->size, std::move(record->key), record->prefix});
    }
    return files;
}

std::vector<ChatFile> receive_files(const Stay& stay, std::vector<SealedFile> named,
                                    const std::vector<std::string>& listed)
{
    std::vector<ChatFile> files;
    for (auto& file : named) {
        if (!std::ranges::count(listed, file.id))
            continue;
        (void)save_sealed_file_record(stay, file.id, {std::move(file.k), file.p, file.n, file.m, file.s});
        files.push_back({file.id, file.n, file.m, file.s, is_picture_mime(file.m)});
    }
    return files;
}

void fetch_game_cards(const Stay& stay, const std::vector<WantedGame>& wanted)
{
    auto& core = stay.core;
    std::map<std::string, std::optional<GameCard>> cards;
    for (const auto& game : wanted)
        cards.try_emplace(game.slug);
    auto now = core.clock->uptime();
    (void)stay.keep([&](HeldKeys& held) {
        std::erase_if(held.games, [&](const auto& game) { return now - game.second.fetched_at >= recent; });
        for (auto& [slug, card] : cards)
            if (auto known = held.games.find(slug); known != held.games.end())
                card = known->second.card;
    });

    std::vector<std::pair<const std::string, std::optional<GameCard>>*> missing;
    for (auto& game : cards)
        if (!game.second)
            missing.push_back(&game);
    side_by_side(core, missing.size(), [&](std::size_t i) {
        if (auto game = api_game_get(*core.api, missing[i]->first, Unauthorized::IsRejected))
            missing[i]->second = std::move(game->card);
    });

    (void)stay.keep([&](HeldKeys& held) {
        for (const auto* game : missing)
            if (game->second)
                held.games[game->first] = {*game->second, now};
    });
    for (const auto& game : wanted)
        game.card = cards[game.slug];
}

}
