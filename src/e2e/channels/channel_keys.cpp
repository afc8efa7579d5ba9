#include "e2e/channels/channel_keys.h"

#include <set>

#include "api/lists.h"
#include "base/argument.h"
#include "base/text.h"
#include "core/side_by_side.h"
#include "e2e/formats/fields.h"
#include "e2e/keys/peers.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr Milliseconds fresh_for = Seconds(45);
constexpr std::string_view kept_rows = "e2e.earlier.channel."; // lists of WrappedKey, by channel

std::string kept_row(std::string_view channel)
{
    return std::string(kept_rows).append(channel);
}

struct Channel {
    std::string id;
    RECORD(Channel, id)
};

struct Server {
    std::vector<Channel> channels;
    RECORD(Server, DEFAULTED(channels))
};

struct KeyEnvelope {
    std::string username;
    std::string wrapped; // the channel's key, sealed for this reader
    RECORD(KeyEnvelope, username, wrapped)
};

struct SharedKeys {
    std::vector<KeyEnvelope> envelopes;
    std::uint32_t epoch = 0;
    RECORD(SharedKeys, envelopes, epoch)
};

bool holds_current_key(const ChannelKeyEntry& entry)
{
    return entry.epoch != 0 && entry.keys.contains(entry.epoch);
}

// One attempt to bring a channel up to date.
class Sync {
public:
    Sync(const Stay& stay, const OwnIdentity& own, const std::string& channel)
        : stay_(stay), core_(stay.core), own_(own), channel_(channel)
    {}

    void hand_in_kept_keys();
    Result<> fetch_state();
    Result<> pass_keys_on();
    Result<GroupSync> finish();

private:
    struct Member {
        std::string username;
        UserId user_id;
        Bytes enc;
    };

    void open_own_envelopes();
    bool is_own(std::string_view username) const
    {
        return equal_ignoring_ascii_case(username, own_.username);
    }
    std::vector<Member> trusted_among(std::vector<std::string> usernames);
    std::vector<KeyEnvelope> wrap_for(const std::vector<Member>& members, const ChannelEpoch& place) const;
    Result<> share(std::uint32_t epoch, std::vector<KeyEnvelope> envelopes, Unauthorized unauthorized);
    Result<> make_next_key();
    void share_with_missing();

    const Stay& stay_;
    Core& core_;
    const OwnIdentity& own_;
    const std::string& channel_;
    const std::string path_ = "/app/community/channels/" + url_encode(channel_) + "/keys";
    ChannelKeysWire state_;
    ChannelKeyEntry working_;
    std::set<std::string> changed_; // members whose new keys the user has not accepted
};

void Sync::hand_in_kept_keys()
{
    std::scoped_lock lock(core_.e2e->handing_in); // or it would be done twice
    auto& store = *core_.store;
    auto row = kept_row(channel_);
    auto text = store.kv_get(row);
    ExpectedAuthor itself{own_.user_id, {own_.keys.published.sign}};
    for (auto& kept :
         from_json<std::vector<WrappedKey>>(text.value_or("")).value_or(std::vector<WrappedKey>())) {
        // Else the identity that they are for is not yet the account's, or never became it.
        if (!open_wrapped_channel_key(own_, itself, channel_, kept))
            return;
        auto taken = share(kept.epoch, {{own_.username, std::move(kept.wrapped)}}, Unauthorized::IsRejected);
        if (!taken && taken.error().kind() != Error::Kind::Rejected) // Else the account has it already.
            return;
    }
    (void)stay_.keep([&](HeldKeys&) {
        if (text && store.kv_get(row) == text)
            (void)store.kv_delete(row);
    });
}

Result<> Sync::fetch_state()
{
    hand_in_kept_keys(); // First, or the service would say that this account has no key.
    state_ = TRY(
        fetch_readable<ChannelKeysWire>(*core_.api, {.unauthorized = Unauthorized::SignsOut, .path = path_}));
    auto cached = cached_channel_keys(core_, channel_);
    working_ = {.keys = cached.keys, .epoch = state_.epoch, .rotation_pending = state_.rotate};
    open_own_envelopes();
    return {};
}

void Sync::open_own_envelopes()
{
    std::vector<std::string> senders;
    for (const auto& wrapped : state_.mine)
        if (!working_.keys.contains(wrapped.epoch) && !is_own(wrapped.from))
            senders.push_back(wrapped.from);
    Signers signers(core_, std::move(senders));
    for (const auto& wrapped : state_.mine) {
        if (working_.keys.contains(wrapped.epoch))
            continue;
        if (auto sender = expected_author(own_, signers, wrapped.from))
            if (auto key = open_wrapped_channel_key(own_, *sender, channel_, wrapped))
                working_.keys.emplace(wrapped.epoch, std::move(key));
    }
}

Result<> Sync::pass_keys_on()
{
    bool have = holds_current_key(working_);
    if (state_.epoch == 0 || state_.orphaned || (state_.rotate && have))
        return make_next_key();
    if (have)
        share_with_missing();
    return {};
}

// Never this account itself: a pin of its own keys would call them changed after each reset.
std::vector<Sync::Member> Sync::trusted_among(std::vector<std::string> usernames)
{
    std::erase_if(usernames, [&](const std::string& name) { return is_own(name); });
    std::vector<Member> members;
    for (const auto& [name, peer] : fetch_user_e2e_keys(core_, usernames, KeyLookup::Fresh)) {
        if (peer.changed)
            changed_.insert(peer.username);
        else if (auto accepted = decode_key_pair(peer))
            members.push_back({peer.username, peer.user_id, accepted->enc});
    }
    return members;
}

std::vector<KeyEnvelope> Sync::wrap_for(const std::vector<Member>& members, const ChannelEpoch& place) const
{
    std::vector<KeyEnvelope> envelopes;
    for (const auto& member : members)
        if (auto wrapped = wrap_channel_key(own_, member.user_id, member.enc, place))
            envelopes.push_back({member.username, *std::move(wrapped)});
    return envelopes;
}

Result<> Sync::share(std::uint32_t epoch, std::vector<KeyEnvelope> envelopes, Unauthorized unauthorized)
{
    return core_.api->send({.unauthorized = unauthorized,
                            .method = "POST",
                            .path = path_,
                            .body = SharedKeys{std::move(envelopes), epoch}});
}

Result<> Sync::make_next_key()
{
    if (state_.epoch == UINT32_MAX)
        return rejected(502);
    auto key = std::make_shared<const Secret>(TRY(draw(crypto::key_size)));
    ChannelEpoch next{channel_, state_.epoch + 1, key};
    auto envelopes = wrap_for(trusted_among(state_.readers), next);
    auto for_itself = TRY(wrap_channel_key(own_, own_.user_id, own_.keys.published.enc, next));
    envelopes.push_back({own_.username, std::move(for_itself)});
    if (!stay_.lasts())
        return unpaired();
    TRY(share(next.epoch, std::move(envelopes), Unauthorized::SignsOut));
    working_.keys[next.epoch] = key;
    working_.epoch = next.epoch;
    working_.rotation_pending = false;
    return {};
}

// The earlier epochs too: a new member reads what was written before.
void Sync::share_with_missing()
{
    auto members = trusted_among(state_.missing);
    for (const auto& [epoch, key] : working_.keys)
        if (auto envelopes = wrap_for(members, {channel_, epoch, key}); !envelopes.empty() && stay_.lasts())
            (void)share(epoch, std::move(envelopes), Unauthorized::IsRejected);
}

// A slower sync must not take the channel back to a key that a removed member holds.
Result<GroupSync> Sync::finish()
{
    GroupSync result{.without = static_cast<std::uint32_t>(state_.missing.size())};
    auto now = core_.clock->uptime();
    TRY(stay_.keep([&](HeldKeys& held) {
        // Whoever has the channel's key and new ones of their own writes what does not open here.
        for (const auto& reader : state_.readers)
            if (auto known = held.peers.find(to_lower(reader));
                known != held.peers.end() && known->second.keys.changed)
                changed_.insert(known->second.keys.username);
        result.changed = {changed_.begin(), changed_.end()};
        auto& entry = held.channels[channel_];
        entry.keys.merge(working_.keys);
        if (working_.epoch >= entry.epoch) {
            entry.rotation_pending =
                working_.rotation_pending || (working_.epoch == entry.epoch && entry.rotation_pending);
            entry.epoch = working_.epoch;
            entry.synced_at = now;
        }
        result.state = holds_current_key(entry) ? "ready" : "waiting";
        result.epoch = entry.epoch;
    }));
    return result;
}

}

ChannelKeyEntry cached_channel_keys(Core& core, const std::string& channel)
{
    auto held = core.e2e->held.lock();
    auto entry = held->channels.find(channel);
    return entry == held->channels.end() ? ChannelKeyEntry() : entry->second;
}

Result<GroupSync> sync_channel_keys(Core& core, const std::string& channel)
{
    Stay stay(core);
    auto identity = TRY(ensure_e2e_keys(core));
    for (bool first = true;; first = false) {
        Sync sync(stay, *identity, channel);
        TRY(sync.fetch_state());
        auto passed = sync.pass_keys_on();
        if (first && passed == rejected(409)) // Another member made the next key first.
            continue;
        TRY(passed);
        return sync.finish();
    }
}

Result<ChannelEpoch> current_channel_key(Core& core, const std::string& channel)
{
    auto entry = cached_channel_keys(core, channel);
    if (!holds_current_key(entry) || entry.rotation_pending ||
        core.clock->uptime() - entry.synced_at > fresh_for) {
        TRY(sync_channel_keys(core, channel));
        entry = cached_channel_keys(core, channel);
    }
    if (!holds_current_key(entry))
        return said("This channel's key has not reached this PC yet. A member who has it has to be online - "
                    "try again in a moment.");
    return ChannelEpoch{channel, entry.epoch, entry.keys.at(entry.epoch)};
}

void fetch_all_channel_keys(const Stay& stay, const OwnIdentity& present)
{
    auto& core = stay.core;
    std::vector<std::string> channels;
    for (auto& server : core.api
                            ->fetch<std::vector<Server>>(
                                {.unauthorized = Unauthorized::IsRejected, .path = "/app/community/servers"})
                            .value_or(std::vector<Server>()))
        for (auto& channel : server.channels)
            if (is_uuid_text(channel.id))
                channels.push_back(std::move(channel.id));
    side_by_side(core, channels.size(), [&](std::size_t i) {
        Sync sync(stay, present, channels[i]);
        if (sync.fetch_state())
            (void)sync.finish();
    });
}

Result<> keep_channel_keys_for(const Stay& stay, const OwnIdentity& next)
{
    std::map<std::string, ChannelKeyEntry> channels;
    TRY(stay.keep([&](HeldKeys& held) { channels = held.channels; }));
    for (const auto& [channel, entry] : channels) {
        std::vector<WrappedKey> wrapped;
        for (const auto& [epoch, key] : entry.keys)
            wrapped.push_back({.epoch = epoch,
                               .wrapped = TRY(wrap_channel_key(next, next.user_id, next.keys.published.enc,
                                                               {channel, epoch, key}))});
        Result<> written;
        TRY(stay.keep([&](HeldKeys&) {
            if (!wrapped.empty())
                written = stay.core.store->keep(kept_row(channel), wrapped);
        }));
        TRY(written);
    }
    return {};
}

void hand_in_kept_channel_keys(const Stay& stay)
{
    auto identity = loaded_e2e_identity(stay.core);
    if (identity)
        for (const auto& row : stay.core.store->kv_prefix(kept_rows))
            Sync(stay, *identity, row.first.substr(kept_rows.size())).hand_in_kept_keys();
}

}
