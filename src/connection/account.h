#pragma once

#include <mutex>

#include "core/core.h"
#include "records/app.h"

namespace pexlo {

// The account that this PC is signed in to: its token, which the system keeps over restarts, and its profile.
class Account {
public:
    explicit Account(Core& core);

    // Reads what the last run left. Returns soon, also when the system first asks the person for the password
    // of its keyring: then the page hears of the account once it is known.
    void load();

    // From now on this PC belongs to the token's account.
    void sign_in(Secret token);
    // Asks the service for the account's name and picture.
    Result<> read_profile();

private:
    void forget();
    void load_token();
    void keep_token();

    Core& core_;
    Guarded<Secret> token_; // as the system shall keep it; empty: none
    std::mutex keeping_;    // one after the other, and each reads what is true by then
    Bell loaded_;
};

}
