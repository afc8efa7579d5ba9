// What happens to the vault without being asked for.
#include "api/client.h"
#include "base/thread_name.h"
#include "e2e/state.h"
#include "modules/modules.h"
#include "vault/phone_copy.h"
#include "vault/vault.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr Milliseconds until_it_changes = Hours(24);

void lock_vault(Core& core)
{
    core.vault->lock();
    core.emit(events::vault_locked);
}

std::shared_ptr<Bell> bell_for_changes(Core& core)
{
    auto bell = std::make_shared<Bell>();
    core.vault->changed.listen([&core, bell] { core.clock->ring(*bell); });
    return bell;
}

void lock_idle_vault(Core& core)
{
    name_thread("pexlo-vaultlock");
    auto changed = bell_for_changes(core);
    auto pause = [&] {
        auto vault = core.vault->status();
        return vault.unlocked && vault.autoLockMinutes > 0 ? Seconds(10) : until_it_changes;
    };
    while (core.clock->wait(pause(), *changed) != Clock::Woke::Stopping)
        core.vault->lock_if_idle();
}

// Brings the copy at the service, which the person's phone reads, in line with the vault.
Result<> update_vault_copy(Core& core, bool& copy_there)
{
    if (core.vault->copied_to_phone() && core.vault->exists()) {
        Stay stay(core);
        auto account = TRY(ensure_e2e_keys(core));
        auto file = TRY(read_vault_file(core.vault->file()));
        auto now = static_cast<std::uint64_t>(core.clock->unix_millis());
        auto copy = TRY(seal_vault_phone_copy(*account, file, now));
        if (!stay.lasts()) // The keys were long in coming, and may be the next account's.
            return unpaired();
        TRY(core.api->send({.unauthorized = Unauthorized::IsRejected,
                            .method = "PUT",
                            .path = "/app/vault/copy",
                            .body = RequestBody::bytes(std::move(copy)),
                            .time_out = Seconds(60)}));
        copy_there = true;
    } else if (copy_there) {
        TRY(core.api->send(
            {.unauthorized = Unauthorized::IsRejected, .method = "DELETE", .path = "/app/vault/copy"}));
        copy_there = false;
    }
    return {};
}

void keep_vault_copied(Core& core)
{
    name_thread("pexlo-vaultcopy");
    auto changed = bell_for_changes(core);
    auto new_keys =
        std::make_shared<std::atomic<std::uint64_t>>(0); // the phone opens no copy for the earlier ones
    core.e2e->keys_replaced.listen([&core, changed, new_keys] {
        ++*new_keys;
        core.clock->ring(*changed);
    });
    auto state = [&] { return std::pair(core.vault->changes(), new_keys->load()); };
    std::optional<std::pair<std::uint64_t, std::uint64_t>> copied; // what the service knows
    if (core.vault->exists())
        copied = state();
    // Until somebody opens it again the vault is that of whoever signed out, and not the next account's.
    auto left_at = std::make_shared<std::atomic<std::uint64_t>>(UINT64_MAX);
    core.signed_out.listen([&core, left_at](SignOut who) {
        if (who == SignOut::ByPerson)
            *left_at = core.vault->changes();
    });
    auto is_settled = [&] {
        // Until it is opened, only the file knows whether the phone gets a copy.
        bool is_unknown = core.vault->changes() == 0 && core.vault->exists();
        return is_unknown || copied == state() || core.vault->changes() == *left_at || !core.api->has_token();
    };
    bool copy_there = true; // perhaps: an earlier run may have left one
    core.signed_in.listen([&core, changed] { core.clock->ring(*changed); });
    for (;;) {
        if (is_settled())
            core.clock->wait(until_it_changes, *changed);
        if (!core.clock->wait(Seconds(3))) // further changes go along
            return;
        auto now = state();
        if (is_settled())
            continue;
        if (update_vault_copy(core, copy_there))
            copied = now;
        else if (!core.clock->wait(Seconds(30)))
            return;
    }
}

}

void make_vault(Core& core)
{
    core.vault = std::make_shared<Vault>(core.module_data_folder("vault") / "vault.pxvt", core.clock);
    core.windows->happened.listen([&core](const WindowEvent& event) {
        if (event.label != "main")
            return;
        if (event.kind == WindowEvent::Kind::Destroyed)
            core.vault->lock();
        // It lives on unseen, as during a voice channel.
        if (event.kind == WindowEvent::Kind::CloseRequested && event.prevent_close)
            lock_vault(core);
    });
    // Without its add-on no command could lock it any more.
    core.modules->changed.listen([&core](std::string_view id) {
        if (id == "vault" && !core.modules->is_installed(id))
            lock_vault(core);
    });
    core.signed_out.listen([&core] { lock_vault(core); });
}

void begin_vault(Core& core)
{
    core.vault->locked_itself.listen([&core] { core.emit(events::vault_locked); });
    core.run([&core] { lock_idle_vault(core); });
    core.run([&core] { keep_vault_copied(core); });
}

}
