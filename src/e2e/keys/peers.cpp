/*
 * Finds other people's published keys and holds them against what this PC has pinned. The store
 * maps a name to a user id and a user id to a pin, while the shared HeldKeys caches whole results
 * by lower-case name. A lookup takes what is young enough from that cache, asks the service for
 * the rest, verifies each record and matches it with its pin. Strangers are pinned on first sight,
 * but changed keys wait for trust_peer. The status call must come before it, because it records
 * which new keys the user was shown.
 */
#include "e2e/keys/peers.h"

#include <algorithm>

#include "api/lists.h"
#include "base/text.h"
#include "e2e/formats/fields.h"
#include "store/store.h"

namespace pexlo {

namespace {

// How old a cached entry may be for KeyLookup::Recent: one fetched 4 minutes ago is used, one of
// exactly 5 minutes is asked for again.
constexpr Milliseconds recent = Minutes(5);

// Keyed by user id, not by name, so a name that passes to another account does not bring the old
// pin along.
std::string pin_row(const UserId& user_id)
{
    return "e2e.pin." + hex_lower(user_id);
}

std::string name_row(std::string_view username)
{
    return "e2e.name." + to_lower(username);
}

std::optional<PeerPin> load_peer_pin(Store& store, const UserId& user_id)
{
    return store.record<std::optional<PeerPin>>(pin_row(user_id));
}

// What the user has accepted by comparing the safety number, whatever the service says. For `all_known`, the
// first keys that were seen will do.
std::optional<PeerKeys> accepted_keys(Store& store, const std::string& username, bool all_known)
{
    auto user_id = load_peer_user_id(store, username);
    auto pin = user_id ? load_peer_pin(store, *user_id) : std::nullopt;
    if (!pin || !(pin->verified || all_known))
        return std::nullopt;
    // The service has not vouched for these keys now, so published is left unset and the pin alone
    // speaks for this person.
    return PeerKeys{.username = username, .pin = *std::move(pin), .user_id = *user_id, .pin_owner = *user_id};
}

// The pin goes first. If writing it fails, the name does not yet point to an identity without its
// pin; if the name fails, the next match finds the pin and writes the name again.
Result<> save_peer(Store& store, const PeerKeys& peer, const PeerPin& pin)
{
    TRY(store.keep(pin_row(peer.user_id), pin));
    return store.kv_set(name_row(peer.username), hex_lower(peer.user_id));
}

// Holds published keys against the pin; those of a stranger become the pin.
PeerKeys match_pinned_identity(Store& store, std::string username, const VerifiedIdentity& published)
{
    // Must be read before the name is moved into peer below.
    auto known_as = load_peer_user_id(store, username);
    PeerKeys peer{.username = std::move(username),
                  .user_id = published.user_id,
                  .pin_owner = known_as.value_or(published.user_id),
                  .published = published.keys};
    auto pin = load_peer_pin(store, peer.pin_owner);
    // Two things count as a change: the name now belongs to another user id, or the same id
    // publishes keys that its pin does not hold. If a name was stored for id A and the service now
    // gives B, pin_owner stays A and the pin is A's.
    peer.changed = peer.pin_owner != peer.user_id || (pin && !pin_holds(*pin, peer.published));
    peer.pin = pin.value_or(peer.changed ? PeerPin() : pin_entry_for(peer.published));
    // Changed keys are not saved here, or a mere lookup would accept them for the user.
    if (!peer.changed && (!pin || !known_as))
        (void)save_peer(store, peer, peer.pin);
    return peer;
}

// Adds what the service publishes for these names. Two identities under one name count as none.
Result<> ask_for_keys(const Stay& stay, const std::vector<std::string>& names, KeysByName& found)
{
    auto& core = stay.core;
    auto answer = TRY(fetch_readable<PublishedKeys>(*core.api, {.unauthorized = Unauthorized::IsRejected,
                                                                .method = "POST",
                                                                .path = "/app/e2e/keys",
                                                                .body = {{"usernames", names}}}));
    // A multimap, so that a second record under one name is seen and not dropped. It points into
    // the answer, which must outlive it.
    std::multimap<std::string, const E2eIdentity*> records;
    for (const auto& record : answer.keys)
        records.emplace(to_lower(record.username), &record);
    for (const auto& name : names) {
        if (records.count(name) != 1)
            continue;
        const auto& record = *records.find(name)->second;
        // A record that fails verification is passed over, so its name ends up like one without
        // keys.
        if (auto published = verify_published_identity(record))
            TRY(stay.keep([&](HeldKeys& held) {
                found[name] = match_pinned_identity(*core.store, record.username, *published);
                held.peers[name] = {found[name], core.clock->uptime()};
            }));
    }
    return {};
}

// Gives the names that the cache has nothing young enough for, each once.
std::vector<std::string> take_cached(const Stay& stay, const std::vector<std::string>& usernames,
                                     Milliseconds younger_than, KeysByName& found)
{
    auto now = stay.core.clock->uptime();
    std::vector<std::string> missing;
    (void)stay.keep([&](HeldKeys& held) {
        for (const auto& username : usernames) {
            auto name = to_lower(username);
            auto cached = held.peers.find(name);
            // Zero means that nothing cached will do, and needs its own check: now is read before
            // keep, so an entry stored in between could have a negative age, which is also below
            // zero.
            if (cached != held.peers.end() && younger_than > Milliseconds(0) &&
                now - cached->second.fetched_at < younger_than)
                found.try_emplace(name, cached->second.keys);
            else if (!std::ranges::count(missing, name))
                missing.push_back(name);
        }
    });
    return missing;
}

struct LookedUp {
    KeysByName found;
    bool remembered = false; // some of them
    bool answered = true;    // else somebody who is missing may well have keys
};

// Cache first, then the service, then the cache again at any age if the service fails. Names that
// it did answer for keep their new keys, as the second pass fills gaps only.
LookedUp look_up(const Stay& stay, const std::vector<std::string>& usernames, KeyLookup lookup)
{
    LookedUp result;
    auto missing =
        take_cached(stay, usernames, lookup == KeyLookup::Recent ? recent : Milliseconds(0), result.found);
    // Set before asking, so it speaks of entries that spared a request, not of the fallback below.
    result.remembered = !result.found.empty();
    if (!missing.empty() && !ask_for_keys(stay, missing, result.found)) {
        result.answered = false;
        take_cached(stay, missing, Milliseconds::max(), result.found);
    }
    return result;
}

// Without an answer, keys cached earlier still serve. The offline error comes when there are none,
// and when_without when the service did answer.
Result<PeerKeys> fresh_keys_of(const Stay& stay, std::string_view username, std::string_view when_without)
{
    auto result = look_up(stay, {std::string(username)}, KeyLookup::Fresh);
    if (result.found.empty())
        return result.answered ? said(when_without) : offline();
    return std::move(result.found.begin()->second);
}

}

std::optional<UserId> load_peer_user_id(Store& store, std::string_view username)
{
    auto user_id = hex_decode(store.kv_get(name_row(username)).value_or(""));
    return user_id && user_id->size() == user_id_size ? user_id : std::nullopt;
}

Result<KeysByName> fetch_user_e2e_keys(Core& core, const std::vector<std::string>& usernames,
                                       KeyLookup lookup)
{
    auto result = look_up(Stay(core), usernames, lookup);
    auto is_found = [&](const std::string& name) { return result.found.contains(to_lower(name)); };
    // A failed request matters only if somebody is still missing. After an answer, people without
    // keys are just absent from the map.
    if (!result.answered && !std::ranges::all_of(usernames, is_found))
        return offline();
    return std::move(result.found);
}

std::optional<PeerKeys> fetch_peer_keys(Core& core, std::string_view username)
{
    auto found = fetch_user_e2e_keys(core, {std::string(username)}, KeyLookup::Recent);
    if (!found || found->empty())
        return std::nullopt;
    return std::move(found->begin()->second);
}

Signers::Signers(Core& core, std::vector<std::string> usernames, Unanswered unanswered)
    : core_(core), usernames_(std::move(usernames)), unanswered_(unanswered)
{
    fetch(KeyLookup::Recent);
}

// Replaces the whole map, so pointers handed out by of() end here.
void Signers::fetch(KeyLookup lookup)
{
    auto result = look_up(Stay(core_), usernames_, lookup);
    keys_ = std::move(result.found);
    newest_ = !result.remembered;
    answered_ = result.answered;
    // Pins that were merely seen first count only when the service is silent and the caller
    // allowed it; otherwise the user must have verified them.
    bool all_known = !answered_ && unanswered_ == Unanswered::AllKnown;
    for (const auto& username : usernames_)
        if (!of(username))
            if (auto accepted = accepted_keys(*core_.store, username, all_known))
                keys_.emplace(to_lower(username), *std::move(accepted));
}

const PeerKeys* Signers::of(std::string_view username) const
{
    auto found = keys_.find(to_lower(username));
    return found == keys_.end() ? nullptr : &found->second;
}

// Asks again only if some keys came from the cache. A fresh fetch sets newest_, so further calls
// return false without a request.
bool Signers::renewed(std::string_view username)
{
    if (newest_)
        return false;
    // A copy, because the fetch does away with what of() points to. Somebody who had no entry
    // before counts as renewed once keys are found.
    auto before = of(username) ? std::optional(of(username)->published) : std::nullopt;
    fetch(KeyLookup::Fresh);
    return of(username) && of(username)->published != before;
}

Result<PeerKeys> require_friend_keys(Core& core, std::string_view username)
{
    auto peer = TRY(
        fresh_keys_of(Stay(core), username,
                      "This friend has not set up encryption yet - they need the latest Pexlo on their PC "
                      "or their phone. Nothing can be sent to them until they do."));
    if (peer.changed)
        return said(peer.username +
                    "'s encryption keys have changed. Check their safety number with them, then "
                    "accept the new keys at the top of this chat.");
    return peer;
}

PeerSafety peer_e2e_status(Core& core, std::string_view username)
{
    Stay stay(core);
    auto identity = loaded_e2e_identity(core);
    auto found = look_up(stay, {std::string(username)}, KeyLookup::Fresh).found;
    // Missing own keys take precedence: there is nothing to compute a safety number with.
    if (!identity || found.empty())
        return {.state = identity ? "nokeys" : "unavailable"};
    const auto& peer = found.begin()->second;

    VerifiedIdentity own{identity->user_id, identity->keys.published},
        published{peer.user_id, peer.published};
    auto pinned = decode_key_pair(peer);
    // Computed from the pinned keys and their owner where they decode, so after a change the user
    // sees the accepted number beside the new one.
    auto accepted = safety_number(own, pinned ? VerifiedIdentity{peer.pin_owner, *pinned} : published);
    if (!peer.changed)
        return {.state = "ok", .verified = peer.pin.verified, .safetyNumber = accepted};
    (void)stay.keep([&](HeldKeys& held) { held.shown[to_lower(username)] = peer.published; });
    return {"changed", false, accepted, safety_number(own, published)};
}

Result<> trust_peer(Core& core, std::string_view username, Trust trust)
{
    Stay stay(core);
    auto peer = TRY(fresh_keys_of(stay, username, "That person has no encryption keys."));
    if (peer.changed && trust != Trust::AcceptNew)
        return said("Accept the new keys first.");
    // The service must not slip in other keys between the comparing and the click.
    auto name = to_lower(username);
    // Compares with what peer_e2e_status recorded for this name. If it showed K1 and the service
    // now publishes K2, accepting is refused until the status is shown again.
    if (auto held = core.e2e->held.lock();
        peer.changed && held->shown.contains(name) && held->shown[name] != peer.published)
        return said("Their keys have changed once more. Compare the new safety number first.");

    // Carries the store's own failure out of the lambda, apart from a failure of keep.
    Result<> saved;
    TRY(stay.keep([&](HeldKeys& held) {
        auto pin = peer.pin;
        // The keys of the name's former owner must not go on counting as this person's.
        if (peer.pin_owner != peer.user_id)
            pin = load_peer_pin(*core.store, peer.user_id).value_or(PeerPin());
        if (peer.changed)
            pin = accept_new_identity(std::move(pin), peer.published);
        // Set last, over whatever the earlier pin said. New keys pass only with AcceptNew, so they
        // start unverified and a second call has to verify them.
        pin.verified = trust == Trust::Verified;
        saved = save_peer(*core.store, peer, pin);
        // The cached entry still has the old pin and changed flag, and recent lookups would go on
        // using it.
        held.peers.erase(name);
        held.shown.erase(name);
    }));
    return saved;
}

std::optional<ExpectedAuthor> expected_author(const OwnIdentity& own, const Signers& signers,
                                              std::string_view username)
{
    // Own texts are checked against this PC's own keys, without needing an entry in signers.
    if (equal_ignoring_ascii_case(username, own.username))
        return ExpectedAuthor{own.user_id, {own.keys.published.sign}};
    auto* author = signers.of(username);
    if (!author)
        return std::nullopt;
    return ExpectedAuthor{author->user_id, collect_record_keys(*author)};
}

}
