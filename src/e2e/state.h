// What this PC holds of the account's encryption while the program runs.
#pragma once

#include <atomic>
#include <future>
#include <mutex>

#include "base/signal.h"
#include "e2e/e2e.h"

namespace pexlo {

class Handover; // e2e/handover/handover.h

struct CachedPeer {
    PeerKeys keys;
    Milliseconds fetched_at;
};

struct CachedGame {
    GameCard card;
    Milliseconds fetched_at;
};

struct ChannelKeyEntry {
    KeysByEpoch keys;
    KeysByEpoch unproved;    // nobody whose signature counts passed them on
    std::uint32_t epoch = 0; // 0: the channel has no key yet
    bool rotation_pending = false;
    Milliseconds synced_at{};
};

struct HeldKeys {
    E2eStatus status{"unknown"};
    Identity identity;
    std::map<std::string, CachedPeer> peers;     // by user name in lower case
    std::map<std::string, IdentityPublic> shown; // changed keys whose safety number the user was given last
    std::map<std::string, ChannelKeyEntry> channels;
    std::map<std::string, CachedGame> games; // that messages carried, by slug
    // By user name: ends with the last message to them, and says whether it found a line.
    std::map<std::string, std::shared_future<bool>> sending;
    // When the account's keys were last asked for: as something did not fit these, and before they were used.
    std::optional<Milliseconds> looked_for_newer_at, confirmed_at;
    std::uint64_t sign_outs = 0;
    bool service_was_away = false;        // when the state became "unavailable"
    bool keyring_entry_left_over = false; // from an account that has signed out
};

class E2e {
public:
    // The store's rows that begin with "e2e." are written under this lock too, so that none comes after a
    // sign-out has cleared them.
    Guarded<HeldKeys> held;
    std::mutex setup_lock; // for as long as the account's keys are being set up, replaced or taken over
    std::mutex keyring_lock;
    std::atomic<bool> keyring_is_silent = false; // when it was last read
    std::atomic<bool> awaits_keyring = false;
    std::mutex handing_in; // a channel's keys that were kept for the account's new identity
    std::shared_ptr<Handover> handover;
    Signal<> keys_replaced; // this PC has other keys of the account than before
};

// One account's time on this PC. Work takes it before its first request and keeps its results through it:
// what was begun for an account that has left since is dropped.
class Stay {
public:
    explicit Stay(Core& the_core) : core(the_core), sign_outs_(core.e2e->held.lock()->sign_outs) {}

    // Runs `change` under the lock; unpaired() when the account has left.
    template <class Change>
    Result<> keep(Change&& change) const
    {
        auto held = core.e2e->held.lock();
        if (held->sign_outs != sign_outs_)
            return unpaired();
        change(*held);
        return {};
    }
    bool lasts() const
    {
        return keep([](HeldKeys&) {}).has_value();
    }

    Core& core;

private:
    std::uint64_t sign_outs_;
};

}
