#pragma once

#include <atomic>
#include <mutex>

#include "core/core.h"
#include "records/app.h"
#include "records/link.h"

namespace pexlo {

// The account that this PC is signed in to: its token, which the system keeps over restarts, and its profile.
// The history on this PC belongs to one account at one service, also while its token is missing.
class Account {
public:
    explicit Account(Core& core);

    void load(); // begins to read what the last run left
    // Returns soon, also when the system first asks the person for the password of its keyring: then the page
    // hears of the account once it is known.
    void await_briefly();
    bool await_signed_in(); // waits for a sign-in, or for the keyring's answer that there is none
    // Somebody is signed in here, and no keyring has their token yet.
    bool awaits_keyring() const { return awaits_keyring_; }

    // From now on this PC belongs to the token's account. Where a history is left, the token is not used
    // until the service has said whose it is, which may take long; another account's history goes first.
    Result<> sign_in(Secret token);
    // Asks the service for the account's name and picture.
    Result<> read_profile();

private:
    std::string owner_named(const Profile& profile) const;
    Result<Profile> await_profile_of(const Secret& token, int sign_in);
    void forget();
    void load_token(bool is_new_history);
    bool belongs_here(const KeptToken& kept);
    Result<Secret> read_token();
    void keep(const Secret& token);
    void keep_token();

    Core& core_;
    Guarded<Secret> token_; // as the system shall keep it; empty: none
    std::mutex entering_;   // held while a token becomes the session's
    std::atomic<int> sign_ins_ = 0;
    std::atomic<bool> loading_ = false, awaits_keyring_ = false;
    Bell loaded_;
};

}
