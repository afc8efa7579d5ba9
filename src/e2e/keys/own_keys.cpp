#include "e2e/keys/own_keys.h"

#include <algorithm>

#include "api/client.h"
#include "api/interruption.h"
#include "base/argument.h"
#include "base/log.h"
#include "base/text.h"
#include "e2e/channels/channel_keys.h"
#include "e2e/formats/handoff.h"
#include "e2e/keys/keyring_entry.h"
#include "qr/qr_code.h"
#include "store/store.h"

namespace pexlo {

namespace {

constexpr std::string_view recovery_pending_row = "e2e.recovery_pending",
                           phone_offered_row = "e2e.phone_offered", unconfirmed_row = "e2e.unconfirmed";
constexpr std::string_view own_pin_row = "e2e.pin.own"; // the public halves of the keys that this PC had
// What the keyring held before a reset, sealed with the new keys until the service has taken them. Below it
// lie the channels' keys.
constexpr std::string_view earlier_entry_row = "e2e.earlier";
constexpr Milliseconds between_looks = Minutes(1);
// A message that is about to leave waits for the look, also where the network swallows it.
constexpr Milliseconds longest_look = Seconds(4);

// Rows of the store that count by being there.
struct Flags {
    bool recovery_pending = false; // the user has not yet said that the recovery key is saved
    bool phone_offered = false;
    bool unconfirmed = false; // the keyring holds keys that the service may or may not have taken
};

Flags read_flags(Store& store)
{
    return {store.kv_get(recovery_pending_row).has_value(), store.kv_get(phone_offered_row).has_value(),
            store.kv_get(unconfirmed_row).has_value()};
}

Result<> set_flag(Store& store, std::string_view row, bool set)
{
    return set ? store.kv_set(row, "1") : store.kv_delete(row);
}

Result<> write_flags(const Stay& stay, const Flags& flags)
{
    auto& store = *stay.core.store;
    Result<> written;
    TRY(stay.keep([&](HeldKeys&) {
        written = set_flag(store, unconfirmed_row, flags.unconfirmed);
        (void)set_flag(store, recovery_pending_row, flags.recovery_pending);
        (void)set_flag(store, phone_offered_row, flags.phone_offered);
        if (!flags.unconfirmed)
            (void)store.kv_delete_prefix(earlier_entry_row);
    }));
    return written;
}

// Every change of the keys, the state or a flag goes through here, and the pages hear of it.
template <class Change>
Result<> change_status(const Stay& stay, Change change)
{
    auto& store = *stay.core.store;
    TRY(stay.keep([&](HeldKeys& held) {
        change(held, store);
        auto flags = read_flags(store);
        held.status.recoveryPending = flags.recovery_pending;
        held.status.offerPhone =
            flags.recovery_pending && !flags.phone_offered && held.status.state == "ready";
        held.status.generation = held.identity ? held.identity->keys.published.generation : 0;
    }));
    stay.core.emit(events::e2e_changed);
    return {};
}

// What the service holds of this account's keys.
Result<E2eMine> fetch_mine(Core& core, Unauthorized unauthorized, Milliseconds time_out = Seconds(20))
{
    return core.api->fetch<E2eMine>(
        {.unauthorized = unauthorized, .path = "/app/e2e/me", .time_out = time_out});
}

void go_without_keys(const Stay& stay, std::string_view state, bool replaced = false)
{
    // Every list of sealed messages tries the set-up again, and a page may ask for its list at each event.
    auto status = e2e_status_snapshot(stay.core);
    if (status.state == state && status.replaced == replaced)
        return;
    (void)change_status(stay, [&](HeldKeys& held, Store&) {
        held.identity = nullptr;
        held.status.state = state;
        held.status.replaced = replaced;
    });
}

void go_unavailable(const Stay& stay, const Error& why)
{
    (void)stay.keep([&](HeldKeys& held) { held.service_was_away = is_interruption(why); });
    go_without_keys(stay, "unavailable");
}

// Says whether they take the place of others; the first ones after a sign-in may be another person's.
bool remember_own_keys(Store& store, const OwnIdentity& identity)
{
    const auto& keys = identity.keys.published;
    auto known = store.record<std::optional<PeerPin>>(own_pin_row);
    if (known && pin_holds(*known, keys))
        return false;
    (void)store.keep(own_pin_row, known ? accept_new_identity(*std::move(known), keys) : pin_entry_for(keys));
    return known.has_value();
}

// Whether this PC had other keys of the account than these.
bool replaces_own_keys(Store& store, const E2eIdentity& record)
{
    auto pin = store.record<std::optional<PeerPin>>(own_pin_row);
    auto published = verify_published_identity(record);
    return pin && !(published && pin_holds(*pin, published->keys));
}

Result<> install_e2e_identity(const Stay& stay, OwnIdentity identity)
{
    bool replaced = false;
    TRY(change_status(stay, [&](HeldKeys& held, Store& store) {
        (void)store.kv_delete(unconfirmed_row);
        (void)store.kv_delete(earlier_entry_row);
        replaced = remember_own_keys(store, identity);
        held.identity = std::make_shared<const OwnIdentity>(std::move(identity));
        held.status.state = "ready";
        held.status.replaced = false;
        held.confirmed_at = stay.core.clock->uptime();
        held.looked_for_newer_at.reset();
    }));
    if (replaced)
        stay.core.e2e->keys_replaced.emit();
    stay.core.run([stay] { hand_in_kept_channel_keys(stay); });
    return {};
}

bool is_published(const OwnIdentity& identity, const E2eIdentity& record)
{
    auto published = verify_published_identity(record);
    return published && published->keys == identity.keys.published;
}

struct Publication {
    std::string enc, sign;
    std::uint32_t generation = 0;
    std::string certificate, backup;
    RECORD(Publication, enc, sign, generation, certificate, backup)
};

// Its answer also gives the identity its user name.
Result<> publish_e2e_identity(const Stay& stay, OwnIdentity& identity)
{
    const auto& keys = identity.keys;
    Publication body{base64_encode(keys.published.enc), base64_encode(keys.published.sign),
                     keys.published.generation,
                     base64_encode(sign_identity_certificate(keys, identity.user_id)),
                     base64_encode(TRY(seal_identity_backup(keys, identity.user_id)))};
    if (!stay.lasts())
        return unpaired();
    auto stored = TRY(stay.core.api->fetch<E2eIdentity>(
        {.unauthorized = Unauthorized::IsRejected, .method = "PUT", .path = "/app/e2e/me", .body = body}));
    identity.username = std::move(stored.username);
    return {};
}

// Without an answer, or with one that does not read, the service may have taken the keys all the same.
bool leaves_outcome_open(const Error& error)
{
    return is_interruption(error);
}

// Whether the keys on this PC give way to the published ones: to later ones, and to those of a device that
// made its own at the same moment. Friends may have sealed for them already.
bool gives_way(const OwnIdentity& local, const E2eIdentity& published)
{
    auto generation = local.keys.published.generation;
    if (published.generation != generation)
        return published.generation > generation;
    return verify_published_identity(published) && !is_published(local, published);
}

// The keyring may have asked for its password meanwhile, and another device may have been quicker.
Result<> check_nobody_was_quicker(const Stay& stay, const OwnIdentity& identity)
{
    auto mine = TRY(fetch_mine(stay.core, Unauthorized::IsRejected));
    if (mine.identity && gives_way(identity, *mine.identity))
        return rejected(409);
    return {};
}

Result<> publish_new_identity(const Stay& stay, OwnIdentity& identity)
{
    TRY(publish_e2e_identity(stay, identity));
    // Where both looked before either published, the later one's stand.
    if (check_nobody_was_quicker(stay, identity) == rejected(409))
        return rejected(409);
    return {};
}

Secret key_for_earlier_entry(const OwnIdentity& identity)
{
    return key_beside_keyring(identity, "pexlo-earlier-keys-v1");
}

Result<> keep_earlier_entry(const Stay& stay, const OwnIdentity& next, const Secret& entry)
{
    if (entry.empty())
        return {};
    auto sealed = TRY(crypto::seal(key_for_earlier_entry(next), {}, entry.reveal()));
    Result<> written;
    TRY(stay.keep(
        [&](HeldKeys&) { written = stay.core.store->kv_set(earlier_entry_row, base64_encode(sealed)); }));
    return written;
}

// After the service has refused, for good, the keys of a reset. False when none were replaced.
bool put_earlier_entry_back(const Stay& stay, const OwnIdentity& refused)
{
    auto& store = *stay.core.store;
    auto sealed = base64_decode(store.kv_get(earlier_entry_row).value_or(""));
    auto entry = crypto::open_secret(key_for_earlier_entry(refused), {}, sealed.value_or(""));
    auto flags = read_flags(store);
    flags.unconfirmed = false;
    return entry && store_e2e_identity_secret(stay, *entry) && write_flags(stay, flags);
}

// Kept first and published then: wherever this is cut off, no keys are published that nobody holds.
Result<> make_new_identity(const Stay& stay, const UserId& user_id, std::uint32_t generation,
                           const Secret& entry_before)
{
    OwnIdentity identity{.keys = TRY(generate_e2e_identity(generation)), .user_id = user_id};
    auto flags_before = read_flags(*stay.core.store);
    auto kept = write_flags(stay, {.recovery_pending = true, .unconfirmed = true});
    if (kept)
        kept = keep_earlier_entry(stay, identity, entry_before);
    if (kept)
        kept = keep_channel_keys_for(stay, identity);
    if (kept)
        kept = store_e2e_identity_secret(stay, keyring_entry_of(identity));
    if (!kept) {
        if (!stay.core.clock->stopping()) // Else the keyring may still take it.
            (void)write_flags(stay, flags_before);
        return kept;
    }

    auto may_publish = check_nobody_was_quicker(stay, identity);
    auto published = may_publish ? publish_new_identity(stay, identity) : may_publish;
    if (published)
        return install_e2e_identity(stay, std::move(identity));
    if (!(may_publish && leaves_outcome_open(published.error())) &&
        store_e2e_identity_secret(stay, entry_before))
        (void)write_flags(stay, flags_before);
    else
        go_unavailable(stay, published.error());
    return published;
}

// Else what came meanwhile stays closed until somebody writes again.
void set_up_once_keyring_answers(Core& core)
{
    if (core.e2e->awaits_keyring.exchange(true))
        return;
    core.run([&core] {
        bool answered = await_keyring(core);
        core.e2e->awaits_keyring = false;
        if (answered)
            setup_e2e_keys(core);
    });
}

Result<> set_up(const Stay& stay)
{
    auto& core = stay.core;
    auto mine = TRY(fetch_mine(core, Unauthorized::IsRejected));
    auto user_id = uuid_bytes(mine.userId);
    if (!user_id)
        return word("the account id is not an id");
    auto found = load_e2e_identity_secret(core);
    if (!found)
        set_up_once_keyring_answers(core);
    auto entry = TRY(std::move(found));
    auto local = identity_in(entry);
    if (local && local->user_id != *user_id) // It is another account's.
        local.reset();
    if (!local && !mine.identity)
        return make_new_identity(stay, *user_id, 1, entry);

    if (local && mine.identity && is_published(*local, *mine.identity)) {
        local->username = mine.identity->username;
    } else if (!local || (mine.identity && gives_way(*local, *mine.identity))) {
        if (local && !read_flags(*core.store).unconfirmed) // Earlier versions did not remember them.
            TRY(stay.keep([&](HeldKeys&) { remember_own_keys(*core.store, *local); }));
        go_without_keys(stay, "restore", replaces_own_keys(*core.store, *mine.identity));
        return {};
    } else {
        auto published = publish_e2e_identity(stay, *local);
        if (!published && !leaves_outcome_open(published.error()) && put_earlier_entry_back(stay, *local))
            return set_up(stay);
        TRY(published);
    }
    return install_e2e_identity(stay, *std::move(local));
}

Result<UserId> user_id_of(const E2eMine& mine)
{
    auto user_id = uuid_bytes(mine.userId);
    if (!user_id)
        return rejected(400);
    return *user_id;
}

// Whom the person knows by their keys: else one refused session would be enough for the service to pass off
// other keys of a verified friend as the first ones.
bool outlasts_session(std::string_view row)
{
    return row.starts_with("e2e.pin.") || row.starts_with("e2e.name.");
}

// Notes that it is done now.
bool is_due(Core& core, std::optional<Milliseconds> HeldKeys::*last_look)
{
    auto now = core.clock->uptime();
    auto held = core.e2e->held.lock();
    auto& last = (*held).*last_look;
    if (last && now - *last < between_looks)
        return false;
    last = now;
    return true;
}

std::unexpected<Error> no_keys()
{
    return said("This PC has no encryption keys yet.");
}

// Before other keys of the account take the place of the keyring's entry.
Result<> fetch_channel_keys_with(const Stay& stay, const Secret& entry, const UserId& user_id,
                                 std::string username)
{
    auto present = identity_in(entry);
    if (!present || present->user_id != user_id)
        return {};
    present->username = std::move(username);
    return fetch_all_channel_keys(stay, *present);
}

// For keys that came from elsewhere, where their recovery key is known already.
Result<> take_over(const Stay& stay, OwnIdentity identity, const E2eIdentity& published)
{
    identity.username = published.username;
    TRY(fetch_channel_keys_with(stay, TRY(load_e2e_identity_secret(stay.core)), identity.user_id,
                                identity.username));
    TRY(keep_channel_keys_for(stay, identity));
    TRY(store_e2e_identity_secret(stay, keyring_entry_of(identity)));
    TRY(stay.keep([&](HeldKeys&) { (void)stay.core.store->kv_delete(recovery_pending_row); }));
    return install_e2e_identity(stay, std::move(identity));
}

}

E2eStatus e2e_status_snapshot(Core& core)
{
    return core.e2e->held.lock()->status;
}

Identity loaded_e2e_identity(Core& core)
{
    return core.e2e->held.lock()->identity;
}

E2eStatus setup_e2e_keys(Core& core)
{
    std::scoped_lock lock(core.e2e->setup_lock);
    Stay stay(core);
    if (!loaded_e2e_identity(core) && core.api->has_token()) {
        auto done = set_up(stay);
        if (done == rejected(409)) // Another device has published keys meanwhile.
            done = set_up(stay);
        if (!done) {
            log_warning("encryption could not be set up: {}", done.error().text());
            go_unavailable(stay, done.error());
        }
    }
    return e2e_status_snapshot(core);
}

bool e2e_setup_awaits_service(Core& core)
{
    auto held = core.e2e->held.lock();
    return held->status.state == "unavailable" && held->service_was_away;
}

Result<Identity> ensure_e2e_keys(Core& core)
{
    if (auto identity = loaded_e2e_identity(core))
        return identity;
    auto state = setup_e2e_keys(core).state;
    if (state == "restore")
        return said(
            "This account has encryption keys that this PC does not have yet. Open Pexlo and scan its code "
            "with Pexlo on your phone, or enter your recovery key.");
    if (state != "ready")
        return said("Encryption could not be set up just now. Check the connection and try again.");
    if (auto identity = loaded_e2e_identity(core))
        return identity;
    return said("Encryption is not ready yet. Try again in a moment.");
}

std::vector<Bytes> own_sign_keys(Core& core, const OwnIdentity& own)
{
    PeerKeys itself{.pin = core.store->record<PeerPin>(own_pin_row)};
    auto keys = collect_record_keys(itself);
    if (!std::ranges::count(keys, own.keys.published.sign))
        keys.push_back(own.keys.published.sign);
    return keys;
}

Result<Secret> key_for_kept_texts(Core& core)
{
    constexpr std::string_view purpose = "pexlo-kept-texts-v1";
    if (auto identity = loaded_e2e_identity(core))
        return key_beside_keyring(*identity, purpose);
    auto identity = identity_in(TRY(load_e2e_identity_secret(core)));
    if (!identity)
        return no_keys();
    return key_beside_keyring(*identity, purpose);
}

Result<RecoveryKey> recovery_key_view(Core& core)
{
    auto identity = loaded_e2e_identity(core);
    if (!identity)
        return no_keys();
    auto text = recovery_key_text(identity->keys);
    auto qr = make_qr_code(text.reveal());
    return RecoveryKey{std::move(text), std::move(qr)};
}

void confirm_recovery_saved(Core& core)
{
    (void)change_status(Stay(core),
                        [](HeldKeys&, Store& store) { (void)store.kv_delete(recovery_pending_row); });
}

void mark_phone_offered(Core& core)
{
    (void)change_status(Stay(core),
                        [](HeldKeys&, Store& store) { (void)set_flag(store, phone_offered_row, true); });
}

void finish_recovery_offer_phone(const Stay& stay)
{
    (void)change_status(stay, [](HeldKeys&, Store& store) {
        (void)store.kv_delete(recovery_pending_row);
        (void)set_flag(store, phone_offered_row, true);
    });
}

Result<E2eStatus> reset_e2e_keys(Core& core)
{
    Stay stay(core);
    std::scoped_lock lock(core.e2e->setup_lock);
    auto mine = TRY(fetch_mine(core, Unauthorized::SignsOut));
    auto user_id = TRY(user_id_of(mine));
    auto entry = TRY(load_e2e_identity_secret(core));
    if (mine.identity)
        TRY(fetch_channel_keys_with(stay, entry, user_id, mine.identity->username));
    auto generation = mine.identity ? mine.identity->generation : 0;
    if (generation == UINT32_MAX)
        return rejected(502);
    TRY(make_new_identity(stay, user_id, generation + 1, entry));
    return e2e_status_snapshot(core);
}

Result<E2eStatus> restore_e2e_keys(Core& core, const Secret& recovery_text)
{
    Stay stay(core);
    std::scoped_lock lock(core.e2e->setup_lock);
    auto mine = TRY(fetch_mine(core, Unauthorized::SignsOut));
    auto user_id = TRY(user_id_of(mine));
    if (!mine.identity || !mine.backup)
        return said("Pexlo has no keys to restore for this account.");
    auto backup = base64_decode(*mine.backup);
    if (!backup)
        return rejected(400);

    auto wrong_key = said("That recovery key does not open this account's keys.");
    auto keys = restore_identity_backup(user_id, recovery_text, *backup);
    if (keys == seal_error(SealError::Unknown))
        return said("That is not a recovery key. It is thirty-two letters and numbers, in groups of four.");
    if (!keys)
        return wrong_key;
    OwnIdentity identity{.keys = *std::move(keys), .user_id = user_id};
    if (!is_published(identity, *mine.identity))
        return wrong_key;
    TRY(take_over(stay, std::move(identity), *mine.identity));
    return e2e_status_snapshot(core);
}

Result<> adopt_handed_keys(const Stay& stay, OwnIdentity identity, bool scanned)
{
    std::scoped_lock lock(stay.core.e2e->setup_lock);
    auto mine = TRY(fetch_mine(stay.core, Unauthorized::IsRejected));
    if (identity.user_id != TRY(user_id_of(mine)))
        return link_error(LinkError::OtherAccount);
    if (!mine.identity || !is_published(identity, *mine.identity))
        return link_error(LinkError::OtherKeys);
    if (!scanned && replaces_own_keys(*stay.core.store, *mine.identity))
        return link_error(LinkError::NotScanned);
    return take_over(stay, std::move(identity), *mine.identity);
}

Result<> look_for_newer_keys(const Stay& stay, Milliseconds time_out)
{
    auto& core = stay.core;
    std::scoped_lock lock(core.e2e->setup_lock);
    auto identity = loaded_e2e_identity(core);
    if (!identity)
        return {};
    auto mine = TRY(fetch_mine(core, Unauthorized::IsRejected, time_out));
    if (mine.identity && gives_way(*identity, *mine.identity))
        go_without_keys(stay, "restore", replaces_own_keys(*core.store, *mine.identity));
    return {};
}

Result<Identity> confirmed_e2e_keys(Core& core)
{
    if (is_due(core, &HeldKeys::confirmed_at))
        (void)look_for_newer_keys(Stay(core), longest_look);
    return ensure_e2e_keys(core);
}

bool gives_way_to_newer_keys(Core& core)
{
    if (is_due(core, &HeldKeys::looked_for_newer_at))
        (void)look_for_newer_keys(Stay(core));
    return !loaded_e2e_identity(core);
}

void forget_e2e_on_sign_out(Core& core, SignOut who)
{
    core.e2e->held.with([&](HeldKeys& held) {
        held = {.sign_outs = held.sign_outs + 1, .keyring_entry_left_over = true};
        if (who == SignOut::ByPerson)
            (void)core.store->kv_delete_prefix("e2e.");
        for (const auto& row : core.store->kv_prefix("e2e."))
            if (!outlasts_session(row.first))
                (void)core.store->kv_delete(row.first);
    });
    core.run([&core] { remove_left_over_identity_secret(core); });
}

}
