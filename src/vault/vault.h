// The password vault: logins in one encrypted file, in memory only while it is unlocked. Whatever needs the
// content is rejected(423) while it is locked, and otherwise counts as use, which puts off the automatic
// lock.
//
// Reading is quick and never waits for the disk. What changes something waits until the file is written;
// when that fails, the change stays in memory and goes into the next write.
#pragma once

#include <atomic>
#include <functional>
#include <mutex>
#include <set>

#include "core/core.h"
#include "records/vault.h"
#include "vault/vault_file.h"

namespace pexlo {

class Commands;

class Vault {
public:
    Vault(Path file, std::shared_ptr<Clock> clock, KdfCosts costs_of_new_passwords = {});

    // ---- The master password (vault.cpp). Trying one is slow on purpose. ----

    Result<> create(const Secret& password);
    Result<> unlock(const Secret& password);
    Result<> change_password(const Secret& current, const Secret& wanted);
    void lock();
    // When it was not used for as long as the person wants; says whether it locked. Everybody who comes to
    // the content does this first: nobody else looks while the PC sleeps.
    bool lock_if_idle();
    Signal<> locked_itself;
    Result<> wipe();

    VaultStatus status(); // no use
    Result<> set_auto_lock(std::uint32_t minutes);
    Result<> set_phone_copy(bool on);

    // ---- Logins (entries.cpp) ----

    // Favourites first, then by title.
    Result<std::vector<EntryRow>> list(std::string_view query);
    // All rows, for the program's own looking: no use, unless it says so afterwards.
    Result<std::vector<EntryRow>> glance();
    void note_use();

    Result<VaultEntry> entry(std::string_view id);
    // Gives its id. `shared_from` gets the time of the save.
    Result<std::string> save_entry(EntryInput input, std::optional<SentBy> shared_from = {});
    Result<> delete_entry(std::string_view id);
    Result<std::size_t> import(std::vector<EntryInput> inputs); // gives how many were taken
    Result<> record_share_sent(std::string_view entry_id, SentTo record);
    Result<> forget_share(std::string_view share_id);

    // What `reader` makes of all entries, in the order in which they were made.
    template <class Reader>
    auto read(Reader&& reader) -> Result<std::invoke_result_t<Reader, const std::vector<VaultEntry>&>>
    {
        lock_if_idle();
        auto state = state_.lock();
        if (!*state)
            return rejected(423);
        (*state)->last_use = clock_->uptime();
        return reader(std::as_const((*state)->content.entries));
    }

    // ---- For the phone's copy; all known while locked ----

    const Path& file() const { return file_; }
    bool exists() const;                               // also where it is out of reach
    std::uint64_t changes() const { return changes_; } // grows with each unlocking, write and wipe
    Signal<> changed;                                  // it has grown
    bool copied_to_phone() const { return copied_to_phone_; }

    Guarded<std::weak_ptr<const Secret>> copied; // the latest text on the clipboard

private:
    struct Unlocked {
        VaultData content;
        VaultKey key;
        Bytes sealed; // the content as a file: what a change that must not stand goes back to
        Milliseconds last_use;
    };
    struct Guesses {
        std::uint32_t wrong = 0;
        Milliseconds next_at{0};
    };
    struct Opened {
        std::unique_lock<std::mutex> writing; // so that the file is still the one that was read
        std::optional<Unlocked> vault;        // none for a wrong password
    };
    enum class Edited { No, Yes };
    // It fails before it has changed anything, or not at all.
    using Edit = std::function<Result<Edited>(VaultData&)>;

    Result<Opened> open(const Secret& password);
    Result<> change(const Edit& edit);
    Result<> write(const Bytes& file); // while `writing_` is held
    void note_change();
    std::string now() const;

    const Path file_;
    const std::shared_ptr<Clock> clock_;
    const KdfCosts costs_;

    // Held from a change until it is written, and always taken before `state_`.
    std::mutex writing_;
    Bytes known_version_; // the file's, as it was last read or written here; guarded by `writing_`
    // New logins by id, guarded by `writing_`: the present change's, and those whose saving was reported as
    // failed. These may have been written since, with another change.
    std::set<std::string> saving_, failed_;
    Guarded<std::optional<Unlocked>> state_;
    Guarded<Guesses> guesses_;
    std::atomic<std::uint64_t> changes_ = 0;
    std::atomic<bool> copied_to_phone_ = false;
};

void make_vault(Core& core);
void begin_vault(Core& core); // locks an idle vault, and keeps the phone's copy in line
void add_vault_commands(Commands& commands);

}
