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

using Authors = std::map<std::string, std::optional<ExpectedAuthor>>; // by the names as the items spell them

// Whoever passed a key on may have given up the keys that signed it, and this PC may never have known those.
// What people whose signature counts have written with it proves it as well: no other key opens that.
KeysByEpoch proved_by(const std::vector<SealedItem>& sealed, const Authors& authors, const OwnIdentity& own,
                      const KeysByEpoch& unproved, std::string_view kind, std::string_view channel)
{
    // Somebody may have got hold of the account's earlier ones.
    const ExpectedAuthor itself{own.user_id, {own.keys.published.sign}};
    KeysByEpoch proved;
    for (const auto& one : sealed) {
        const auto& author = authors.at(one.item.author);
        if (!author)
            continue;
        const auto& who = author->user_id == own.user_id ? itself : *author;
        if (open_group_blob(unproved, &who, kind, channel, one.envelope))
            proved.insert(*unproved.find(*group_message_epoch(one.envelope)));
    }
    return proved;
}

KeysByEpoch keys_for(const Stay& stay, const std::string& channel, std::string_view kind,
                     const std::vector<SealedItem>& sealed, const Authors& authors, const OwnIdentity& own)
{
    auto& core = stay.core;
    auto cached = cached_channel_keys(core, channel);
    auto needs_sync = [&](const SealedItem& one) {
        auto epoch = group_message_epoch(one.envelope);
        return epoch &&
               (*epoch > cached.epoch || !(cached.keys.contains(*epoch) || cached.unproved.contains(*epoch)));
    };
    if (std::ranges::any_of(sealed, needs_sync)) {
        (void)sync_channel_keys(core, channel);
        cached = cached_channel_keys(core, channel);
    }
    std::erase_if(cached.unproved, [&](const auto& one) { return cached.keys.contains(one.first); });
    if (!cached.unproved.empty()) {
        auto proved = proved_by(sealed, authors, own, cached.unproved, kind, channel);
        cached.keys.insert(proved.begin(), proved.end());
        accept_channel_keys(stay, channel, std::move(proved));
    }
    return std::move(cached.keys);
}

Authors authors_of(Core& core, const OwnIdentity& own, const std::vector<SealedItem>& sealed)
{
    Authors authors;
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
    auto keys = keys_for(stay, channel, kind, sealed, authors, *identity);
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
