#include "e2e/channels/channel_items.h"

#include <algorithm>

#include "base/text.h"
#include "e2e/attachments.h"
#include "e2e/channels/channel_keys.h"
#include "e2e/keys/own_keys.h"
#include "e2e/keys/peers.h"

namespace pexlo {

namespace {

struct SealedItem {
    const ToOpen& item;
    Bytes envelope; // empty when it does not decode
    OpenedMessage& row;
};

KeysByEpoch keys_for(Core& core, const std::string& channel, const std::vector<SealedItem>& sealed)
{
    auto cached = cached_channel_keys(core, channel);
    auto needs_sync = [&](const SealedItem& one) {
        auto epoch = group_message_epoch(one.envelope);
        return epoch && (*epoch > cached.epoch || !cached.keys.contains(*epoch));
    };
    if (std::ranges::none_of(sealed, needs_sync))
        return cached.keys;
    (void)sync_channel_keys(core, channel);
    return cached_channel_keys(core, channel).keys;
}

// By the names as the items spell them.
std::map<std::string, std::optional<ExpectedAuthor>> authors_of(Core& core, const OwnIdentity& own,
                                                                const std::vector<SealedItem>& sealed)
{
    std::map<std::string, std::optional<ExpectedAuthor>> authors;
    std::vector<std::string> others;
    auto is_own = [&](std::string_view name) { return equal_ignoring_ascii_case(name, own.username); };
    for (const auto& one : sealed) {
        const auto& name = one.item.author;
        if (authors.try_emplace(name).second && !name.empty() && !is_own(name))
            others.push_back(name);
    }
    Signers signers(core, std::move(others));
    for (auto& [name, author] : authors)
        author = is_own(name) ? ExpectedAuthor{own.user_id, own_sign_keys(core, own)}
                              : expected_author(own, signers, name);
    return authors;
}

}

std::vector<OpenedMessage> open_channel_items(Core& core, const std::string& channel, std::string_view kind,
                                              const std::vector<ToOpen>& items)
{
    Stay stay(core);
    auto identity = loaded_e2e_identity(core);
    std::vector<OpenedMessage> rows(items.size());
    std::vector<SealedItem> sealed;
    for (std::size_t i = 0; i < items.size(); ++i) {
        rows[i].id = items[i].id;
        if (!is_group_text(items[i].body))
            rows[i].text = items[i].body;
        else if (!identity)
            rows[i].locked = spelling(OpenFailure::NoKeys);
        else
            sealed.push_back({items[i], decode_group_text(items[i].body).value_or(""), rows[i]});
    }
    if (sealed.empty())
        return rows;

    // The authors first: whoever wrapped the key is mostly among them, and is not asked for again.
    auto authors = authors_of(core, *identity, sealed);
    auto keys = keys_for(core, channel, sealed);
    std::vector<WantedGame> games;
    for (auto& [item, envelope, row] : sealed) {
        const auto& author = authors[item.author];
        auto plaintext = open_group_blob(keys, author ? &*author : nullptr, kind, channel, envelope);
        if (!plaintext) {
            row.locked = spelling(plaintext.error());
            continue;
        }
        row.unverified = !author;
        auto payload = from_json<MessagePayload>(*plaintext);
        if (!payload) {
            row.locked = spelling(OpenFailure::Unopenable);
            continue;
        }
        row.text = std::move(payload->t);
        row.files = receive_files(stay, std::move(payload->f), item.files);
        if (payload->g)
            games.push_back({*std::move(payload->g), row.game});
    }
    fetch_game_cards(stay, games);
    return rows;
}

std::vector<OpenedMessage> open_channel_documents(Core& core, const std::string& channel,
                                                  const std::vector<ToOpen>& items)
{
    bool may_sync = loaded_e2e_identity(core) != nullptr;
    std::vector<OpenedMessage> rows;
    for (const auto& item : items) {
        auto open = [&] {
            return open_group_doc(cached_channel_keys(core, channel).keys, channel, item.body);
        };
        auto document = open();
        if (document && *document == std::unexpected(OpenFailure::NoChannelKey) &&
            std::exchange(may_sync, false)) {
            (void)sync_channel_keys(core, channel);
            document = open();
        }
        auto& row = rows.emplace_back(OpenedMessage{.id = item.id});
        if (!document)
            row.text = item.body;
        else if (*document)
            row.bytes = base64_encode(**document);
        else
            row.locked = spelling(document->error());
    }
    return rows;
}

}
