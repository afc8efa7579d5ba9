// Offers the vault's logins beside a sign-in form, and types the one that the person picks.
#pragma once

#include <mutex>

#include "autofill/forms.h"
#include "core/core.h"
#include "records/vault.h"

namespace pexlo {

class Commands;

class Autofill {
public:
    explicit Autofill(Core& core);

    // Polls until the program ends: often where a form may appear, seldom beside a game, and never while it
    // is switched off.
    void keep_watch();
    // Looks for a form once, and makes, keeps or withdraws the offer. For one thread.
    void poll();

    std::optional<FillCard> card(); // of the offer, if there is one
    Result<> fill(std::string_view entry_id, bool submit);
    void dismiss(); // not again until the form has gone
    void withdraw();

private:
    struct Offer {
        std::optional<std::string> host; // none for Steam
        std::uint64_t window = 0;
        bool shown = false, dismissed = false;
    };

    bool is_on() const;
    std::optional<FormWindow> find_form();
    bool is_known_sign_in(const FormWindow& page);
    void show(const FormWindow& form);
    std::optional<FillCard> card_for(const std::optional<std::string>& host);
    std::optional<std::vector<EntryRow>> read_logins();

    Core& core_;
    Guarded<std::optional<Offer>> offer_;
    // As last seen: all that is known while the vault is locked.
    Guarded<std::vector<std::string>> known_hosts_;
    int misses_ = 0;
    Bell news_;          // it was switched on, or another window is in front
    std::mutex filling_; // there is one keyboard
};

void make_autofill(Core& core);
void begin_autofill(Core& core);
void add_autofill_commands(Commands& commands);

}
