/*
 * Holds the vault's state and carries each change from memory to the file. The master password is
 * turned into a key by open, which hands its caller the lock on writing together with the content;
 * change edits the open content, seals it and writes it. The writing_ lock is taken before state_,
 * and state_ is released before a write, so readers do not wait for the disk. After a success
 * note_change tells the listeners.
 */
#include "vault/vault.h"

#include <algorithm>

#include <fmt/format.h>

#include "base/memory.h"
#include "base/text.h"
#include "base/time.h"

namespace pexlo {

namespace {

constexpr std::size_t shortest_password = 8;
constexpr std::uint32_t free_guesses = 5, longest_auto_lock = 24 * 60;

Result<> check_master_password(const Secret& password)
{
    if (count_chars(password.reveal()) < shortest_password)
        return said(fmt::format("The master password is at least {} characters.", shortest_password));
    return {};
}

// 1, 2, 4, … seconds, a minute at most.
Seconds wait_after(std::uint32_t wrong_guesses)
{
    if (wrong_guesses < free_guesses)
        return Seconds(0);
    // The fifth wrong guess gives 1 << 0, one second, the tenth 32, and from the eleventh on 64 is
    // cut to 60. The inner limit keeps the shift within an int however many guesses follow.
    return Seconds(std::min(1 << std::min(wrong_guesses - free_guesses, 6u), 60));
}

// A file that is larger would never open again.
Result<Bytes> seal_within_limit(const VaultData& content, const VaultKey& key)
{
    auto file = TRY(seal_vault_file(content, key));
    if (file.size() > largest_vault_file)
        return said("The vault is full.");
    return file;
}

}

Vault::Vault(Path file, std::shared_ptr<Clock> clock, KdfCosts costs_of_new_passwords)
    : file_(std::move(file)), clock_(std::move(clock)), costs_(costs_of_new_passwords)
{}

Result<> Vault::create(const Secret& password)
{
    constexpr auto taken = "There is a vault already.";
    if (TRY(has_vault_file(file_)))
        return said(taken);
    TRY(check_master_password(password));
    auto key = TRY(new_vault_key(password, costs_));
    auto sealed = TRY(seal_vault_file({}, key));

    std::scoped_lock writing(writing_);
    // Asked again under the lock, since another create may have finished while the key was being
    // derived.
    if (TRY(has_vault_file(file_)))
        return said(taken);
    TRY(write(sealed));
    state_.set(Unlocked{{}, std::move(key), std::move(sealed), clock_->uptime()});
    note_change();
    return {};
}

Result<> Vault::unlock(const Secret& password)
{
    // Refused before the slow derivation, and not counted as a guess. The division rounds down, so
    // 2,500 ms left are told as 3 seconds.
    if (auto left = guesses_.copy().next_at - clock_->uptime(); left > Milliseconds(0))
        return said(fmt::format("Too many wrong passwords. Wait {} seconds.", left / Seconds(1) + 1));

    auto opened = TRY(open(password));
    if (!opened.vault) {
        // Taken after the derivation, so that its time does not use up the wait.
        auto now = clock_->uptime();
        guesses_.with([&](Guesses& guesses) { guesses.next_at = now + wait_after(++guesses.wrong); });
        return said("That is not the right password.");
    }
    guesses_.set({});
    // opened still holds writing_, which guards this field. Both values are read before the vault
    // is moved away below.
    known_version_ = vault_version(opened.vault->sealed);
    copied_to_phone_ = opened.vault->content.phoneCopy;
    state_.set(std::move(opened.vault));
    note_change();
    return {};
}

Result<> Vault::change_password(const Secret& current, const Secret& wanted)
{
    TRY(check_master_password(wanted));
    auto opened = TRY(open(current));
    if (!opened.vault)
        return said("That is not the right current password.");
    // The open was only to prove the password and to hold writing_. The content in state_ is what
    // gets sealed, as it may include changes whose write failed.
    opened.vault.reset();
    if (!status().unlocked)
        return rejected(423);
    note_use();

    auto key = TRY(new_vault_key(wanted, costs_));
    Bytes sealed;
    bool phone_copy = false;
    // lock() does not take writing_, so the vault may have been locked during the derivation.
    if (auto state = state_.lock(); *state) {
        sealed = TRY(seal_within_limit((*state)->content, key));
        phone_copy = (*state)->content.phoneCopy;
    } else {
        return rejected(423);
    }
    // Until the file is written the old password is the one that counts.
    TRY(write(sealed));
    delete_older_versions(file_);
    // If it was locked during the write there is nothing to update: the file already has the new
    // key.
    if (auto state = state_.lock(); *state) {
        (*state)->key = std::move(key);
        (*state)->sealed = std::move(sealed);
    }
    copied_to_phone_ = phone_copy;
    note_change();
    return {};
}

// Does not wait for writing_, so it works during a save; change() writes from its own copy of the
// sealed bytes. It raises no event, which is left to the caller.
void Vault::lock()
{
    bool was_unlocked = state_.exchange(std::nullopt).has_value();
    if (was_unlocked)
        return_unused_memory();
}

bool Vault::lock_if_idle()
{
    // Checking and clearing happen under one lock, so no use can slip in between. Idle for exactly
    // the set minutes is enough, and 0 turns the lock off.
    bool idle = state_.with([&](std::optional<Unlocked>& vault) {
        if (!vault || vault->content.autoLockMinutes == 0 ||
            clock_->uptime() - vault->last_use < Minutes(vault->content.autoLockMinutes))
            return false;
        vault.reset();
        return true;
    });
    if (idle) {
        return_unused_memory();
        // Sent after state_ is released, so that a listener may ask the vault for its status.
        locked_itself.emit();
    }
    return idle;
}

Result<> Vault::wipe()
{
    // Waits for a running change, which could otherwise write the file again after it was deleted.
    std::scoped_lock writing(writing_);
    lock();
    copied_to_phone_ = false;
    note_change();
    // Only a failure matters here: a file that cannot be looked up ends the wipe before anything
    // is deleted. One that is merely absent does not, and removing it is no error either.
    TRY(has_vault_file(file_));
    delete_older_versions(file_);
    std::error_code failed;
    std::filesystem::remove(file_, failed);
    if (failed)
        return said(fmt::format("The vault's file could not be deleted: {}.", failed.message()));
    return {};
}

VaultStatus Vault::status()
{
    lock_if_idle();
    auto state = state_.lock();
    // The real number of minutes lies in the sealed content, so a locked vault reports the
    // default, and no entries.
    if (!*state)
        return {exists(), false, 0, VaultData{}.autoLockMinutes, copied_to_phone_};
    const auto& content = (*state)->content;
    return {exists(), true, content.entries.size(), content.autoLockMinutes, content.phoneCopy};
}

Result<> Vault::set_auto_lock(std::uint32_t minutes)
{
    if (minutes > longest_auto_lock)
        return rejected(400);
    return change([&](VaultData& content) {
        content.autoLockMinutes = minutes;
        return Edited::Yes;
    });
}

Result<> Vault::set_phone_copy(bool on)
{
    auto written = change([&](VaultData& content) {
        content.phoneCopy = on;
        return Edited::Yes;
    });
    // A switch that the person saw fail must not send the vault away with the next save.
    if (auto state = state_.lock(); !written && *state)
        (*state)->content.phoneCopy = copied_to_phone_;
    return written;
}

bool Vault::exists() const
{
    return has_vault_file(file_).value_or(true);
}

Result<Vault::Opened> Vault::open(const Secret& password)
{
    auto file = TRY(read_vault_file(file_));
    for (;;) {
        // Derived without the lock, as it is slow. If the file was only saved meanwhile, the
        // recipe is the same and the key opens the newer content; a new recipe means another
        // round, and the lock is let go before it.
        auto key = TRY(derive_vault_key(password, TRY(read_key_recipe(file))));
        // That took a while, in which the vault may have been saved, wiped, or given another password.
        std::unique_lock writing(writing_);
        file = TRY(read_vault_file(file_));
        if (TRY(read_key_recipe(file)) != key.recipe)
            continue;
        auto content = TRY(open_vault_file(file, key));
        if (!content)
            return Opened{};
        return Opened{std::move(writing),
                      Unlocked{*std::move(content), std::move(key), std::move(file), clock_->uptime()}};
    }
}

Result<> Vault::change(const Edit& edit)
{
    lock_if_idle();
    std::scoped_lock writing(writing_);
    Bytes file;
    bool phone_copy = false;
    {
        auto state = state_.lock();
        if (!*state)
            return rejected(423);
        auto& vault = **state;
        vault.last_use = clock_->uptime();
        saving_.clear();
        // Kept because the edit may alter the set, which has to go back along with the content if
        // sealing fails.
        auto failed_before = failed_;
        if (TRY(edit(vault.content)) == Edited::No)
            return {};
        auto sealed = seal_within_limit(vault.content, vault.key);
        if (!sealed) {
            // The sealed bytes are renewed before each write, so they include earlier changes that
            // never reached the disk, and only the present one is undone.
            if (auto before = open_vault_file(vault.sealed, vault.key); before && *before)
                vault.content = **std::move(before);
            failed_ = std::move(failed_before);
            // Those bytes may hold a switch whose write failed and which set_phone_copy took back
            // in the content alone.
            vault.content.phoneCopy = copied_to_phone_;
            return std::unexpected(sealed.error());
        }
        // The copy in file lets the write go on after state_ is released.
        vault.sealed = file = *std::move(sealed);
        phone_copy = vault.content.phoneCopy;
    }
    if (auto written = write(file); !written) {
        // The change stays in memory, and its new logins are remembered as reported failed.
        failed_.merge(saving_);
        return written;
    }
    copied_to_phone_ = phone_copy;
    note_change();
    return {};
}

Result<> Vault::write(const Bytes& file)
{
    TRY(write_vault_file(file_, file, known_version_));
    // Moves on only after a successful write, so a failed one leaves the version last seen in
    // place.
    known_version_ = vault_version(file);
    return {};
}

void Vault::note_change()
{
    // Raised before the signal, so that a woken listener reads the new count.
    ++changes_;
    changed.emit();
}

std::string Vault::now() const
{
    return unix_to_rfc3339_utc(clock_->unix_seconds());
}

}
