#include "e2e/channels/channel_keys.h"

#include <set>

#include "api/interruption.h"
#include "api/lists.h"
#include "base/argument.h"
#include "base/text.h"
#include "core/side_by_side.h"
#include "e2e/formats/fields.h"
#include "e2e/keys/own_keys.h"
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

    bool hand_in_kept_keys(); // false without an answer: they stay in the store
    Result<> fetch_state();
    Result<> pass_keys_on();
    Result<GroupSync> finish();
    // What is shut may open once the service tells whose signature it bears.
    bool lacks_signers() const { return lacks_signers_; }

private:
    struct Member {
        std::string username;
        UserId user_id;
        Bytes enc;
    };

    void open_own_envelopes();
    ChannelKey open_envelope(Signers& signers, const WrappedKey& wrapped) const;
    bool is_own(std::string_view username) const
    {
        return equal_ignoring_ascii_case(username, own_.username);
    }
    Result<std::vector<Member>> trusted_among(std::vector<std::string> usernames);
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
    bool lacks_signers_ = false;
    // The service counts this account among those who have the present key, so nobody will pass it on again.
    bool shut_out_ = false;
};

bool Sync::hand_in_kept_keys()
{
    std::scoped_lock lock(core_.e2e->handing_in); // or it would be done twice
    auto& store = *core_.store;
    auto row = kept_row(channel_);
    auto text = store.kv_get(row);
    ExpectedAuthor itself{own_.user_id, {own_.keys.published.sign}};
    for (auto& kept :
         from_json<std::vector<WrappedKey>>(text.value_or("")).value_or(std::vector<WrappedKey>())) {
        if (auto key = open_wrapped_channel_key(own_, itself, channel_, kept))
            working_.keys.emplace(kept.epoch, std::move(key));
        else if (auto unproved = open_unproved_channel_key(own_, channel_, kept))
            working_.unproved.emplace(kept.epoch, std::move(unproved));
        else // The identity that they are for is not yet the account's, or never became it.
            return true;
        auto taken = share(kept.epoch, {{own_.username, std::move(kept.wrapped)}}, Unauthorized::IsRejected);
        if (!taken && taken.error().kind() != Error::Kind::Rejected) // Else the account has it already.
            return false;
    }
    (void)stay_.keep([&](HeldKeys&) {
        if (text && store.kv_get(row) == text)
            (void)store.kv_delete(row);
    });
    return true;
}

Result<> Sync::fetch_state()
{
    hand_in_kept_keys(); // First, or the service would say that this account has no key.
    state_ = TRY(
        fetch_readable<ChannelKeysWire>(*core_.api, {.unauthorized = Unauthorized::SignsOut, .path = path_}));
    auto cached = cached_channel_keys(core_, channel_);
    working_.keys.merge(cached.keys);
    working_.unproved.merge(cached.unproved);
    working_.epoch = state_.epoch;
    working_.rotation_pending = state_.rotate;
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
        if (auto key = open_envelope(signers, wrapped)) {
            working_.keys.emplace(wrapped.epoch, std::move(key));
            continue;
        }
        const auto* sender = signers.of(wrapped.from);
        if (sender && sender->changed) // It opens once the user accepts the new keys.
            continue;
        if (!signers.answered()) {
            lacks_signers_ = true;
            continue;
        }
        shut_out_ |= wrapped.epoch == state_.epoch;
        if (auto key = open_unproved_channel_key(own_, channel_, wrapped))
            working_.unproved.emplace(wrapped.epoch, std::move(key));
    }
}

ChannelKey Sync::open_envelope(Signers& signers, const WrappedKey& wrapped) const
{
    do
        if (auto sender = expected_author(own_, signers, wrapped.from))
            if (auto key = open_wrapped_channel_key(own_, *sender, channel_, wrapped))
                return key;
    while (signers.renewed(wrapped.from));
    return nullptr;
}

Result<> Sync::pass_keys_on()
{
    bool have = holds_current_key(working_);
    if (state_.epoch == 0 || state_.orphaned || (state_.rotate && have) || (shut_out_ && !have))
        return make_next_key();
    if (have)
        share_with_missing();
    return {};
}

// Never this account itself: a pin of its own keys would call them changed after each reset.
Result<std::vector<Sync::Member>> Sync::trusted_among(std::vector<std::string> usernames)
{
    std::erase_if(usernames, [&](const std::string& name) { return is_own(name); });
    std::vector<Member> members;
    for (const auto& [name, peer] : TRY(fetch_user_e2e_keys(core_, usernames, KeyLookup::Fresh))) {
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
    // Made for keys that the account has given up, it would shut out whoever has the new ones.
    TRY(look_for_newer_keys(stay_));
    if (loaded_e2e_identity(core_).get() != &own_)
        return rejected(409);
    auto key = std::make_shared<const Secret>(TRY(draw(crypto::key_size)));
    ChannelEpoch next{channel_, state_.epoch + 1, key};
    // Without an answer the key would be for nobody else, and shut them all out.
    auto envelopes = wrap_for(TRY(trusted_among(state_.readers)), next);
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
    auto members = trusted_among(state_.missing).value_or(std::vector<Member>());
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
        entry.unproved.merge(working_.unproved);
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

template <class T>
bool is_answered(const Result<T>& result)
{
    return result || !is_interruption(result.error());
}

// A service that is busy for a moment must not cost a channel: those without an answer have another turn, for
// as long as others get theirs.
Result<> until_answered(Core& core, std::vector<std::string> channels,
                        const std::function<bool(const std::string& channel)>& ask)
{
    while (!channels.empty()) {
        Guarded<std::vector<std::string>> left;
        side_by_side(core, channels.size(), [&](std::size_t i) {
            if (!ask(channels[i]))
                left.lock()->push_back(channels[i]);
        });
        if (left.lock()->size() == channels.size())
            return offline();
        channels = left.copy();
    }
    return {};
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
    for (bool first = true;; first = false) {
        auto identity = TRY(ensure_e2e_keys(core));
        Sync sync(stay, *identity, channel);
        TRY(sync.fetch_state());
        auto passed = sync.pass_keys_on();
        if (first && passed == rejected(409)) // Another member, or device, made new keys first.
            continue;
        TRY(passed);
        return sync.finish();
    }
}

void accept_channel_keys(const Stay& stay, const std::string& channel, KeysByEpoch proved)
{
    (void)stay.keep([&](HeldKeys& held) { held.channels[channel].keys.merge(proved); });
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

Result<> fetch_all_channel_keys(const Stay& stay, const OwnIdentity& present)
{
    auto servers = stay.core.api->fetch<std::vector<Server>>(
        {.unauthorized = Unauthorized::IsRejected, .path = "/app/community/servers"});
    if (!is_answered(servers))
        return offline();
    std::vector<std::string> channels;
    for (auto& server : servers.value_or(std::vector<Server>()))
        for (auto& channel : server.channels)
            if (is_uuid_text(channel.id))
                channels.push_back(std::move(channel.id));
    return until_answered(stay.core, std::move(channels), [&](const std::string& channel) {
        Sync sync(stay, present, channel);
        auto fetched = sync.fetch_state();
        if (fetched)
            (void)sync.finish();
        return is_answered(fetched) && !sync.lacks_signers();
    });
}

Result<> keep_channel_keys_for(const Stay& stay, const OwnIdentity& next)
{
    std::map<std::string, ChannelKeyEntry> channels;
    TRY(stay.keep([&](HeldKeys& held) { channels = held.channels; }));
    // Its signature counts nowhere: what is unproved stays so behind new keys.
    OwnIdentity nobody{.keys = TRY(generate_e2e_identity(1)), .user_id = next.user_id};
    for (const auto& [channel, entry] : channels) {
        std::vector<WrappedKey> wrapped;
        auto all = entry.keys;
        all.insert(entry.unproved.begin(), entry.unproved.end());
        for (const auto& [epoch, key] : all)
            wrapped.push_back(
                {.epoch = epoch,
                 .wrapped = TRY(wrap_channel_key(entry.keys.contains(epoch) ? next : nobody, next.user_id,
                                                 next.keys.published.enc, {channel, epoch, key}))});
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
    if (!identity)
        return;
    std::vector<std::string> channels;
    for (const auto& row : stay.core.store->kv_prefix(kept_rows))
        channels.push_back(row.first.substr(kept_rows.size()));
    (void)until_answered(stay.core, std::move(channels), [&](const std::string& channel) {
        return Sync(stay, *identity, channel).hand_in_kept_keys();
    });
}

}
