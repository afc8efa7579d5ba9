// What the vault's page may ask for. All of it needs the add-on.
#include "core/commands.h"

#include <algorithm>

#include "e2e/e2e.h"
#include "files/downloads.h"
#include "modules/modules.h"
#include "platform/clipboard.h"
#include "platform/opener.h"
#include "vault/audit.h"
#include "vault/csv.h"
#include "vault/shares.h"
#include "vault/totp.h"
#include "vault/vault.h"

namespace pexlo {

namespace {

// Counted in entries: 5000 are taken, 5001 are turned away as a whole before the vault sees any of
// them.
constexpr std::size_t largest_import = 5000;
// After this time a copied text is taken back, unless the same text was copied again meanwhile.
constexpr Seconds on_clipboard(20);

// The gate for the commands below: where the add-on check fails, its error ends the command before
// the vault is touched. The pointer is borrowed from core.vault and must not be kept or deleted.
Result<Vault*> vault_of(Core& core)
{
    TRY(core.modules->require("vault"));
    return core.vault.get();
}

// The event goes out also where the vault was locked already, so the page may hear it more than
// once.
Result<> vault_lock(Core& core)
{
    TRY(vault_of(core))->lock();
    core.emit(events::vault_locked);
    return {};
}

// The inner TRY is for the add-on, the outer one for the wipe itself. A wipe that fails returns
// before the event, so the page does not show a locked vault that is still there.
Result<> vault_wipe(Core& core)
{
    TRY(TRY(vault_of(core))->wipe());
    core.emit(events::vault_locked);
    return {};
}

// The number given back can be smaller than the number sent, since entries with neither a title
// nor an address are passed over.
Result<std::size_t> vault_import(Core& core, std::vector<EntryInput> entries)
{
    if (entries.size() > largest_import)
        return said("That is more than a vault takes in at once.");
    return TRY(vault_of(core))->import(std::move(entries));
}

// Works on a copy of the entry and hands out the code of this moment, not the secret behind it. An
// unknown id or a locked vault fails in entry() already.
Result<TotpCode> vault_totp(Core& core, std::string id)
{
    auto entry = TRY(TRY(vault_of(core))->entry(id));
    auto spec = parse_totp_secret(entry.totp.reveal());
    if (!spec)
        return said("There is no two-factor secret for this.");
    // A clock set before 1970 gives a negative number, which would turn into a huge one as
    // unsigned: -1 would become 18446744073709551615. It counts as 0 instead.
    return totp_code(*spec,
                     static_cast<std::uint64_t>(std::max<std::int64_t>(core.clock->unix_seconds(), 0)));
}

// The time is taken once, so all entries are measured against the same moment. The check runs
// inside read() on a reference to the list.
Result<VaultAudit> vault_audit(Core& core)
{
    auto now = core.clock->unix_seconds();
    return TRY(vault_of(core))->read([now](const auto& entries) { return audit(entries, now); });
}

// The file holds the passwords in the clear. Only its name goes back to the page, not the whole
// path, and a folder that does not open is no failure, since the file is written by then.
Result<std::string> vault_export(Core& core)
{
    auto csv = TRY(TRY(vault_of(core))->read(export_csv));
    auto file = save_to_downloads(*core.system.folders, "Pexlo vault export.csv", csv.reveal(), "");
    if (!file)
        return said("Could not save it. " + file.error().message());
    (void)core.system.opener->show_in_folder(*file);
    return file->filename().string();
}

// Expects that the caller has checked the add-on, as the last part uses core.vault directly. An
// unknown field gives 400 before any entry is read.
Result<Secret> text_to_copy(Core& core, const std::string& id, std::string_view field)
{
    if (field == "totp")
        return Secret(TRY(vault_totp(core, id)).code);
    if (field != "password" && field != "username")
        return rejected(400);
    // This is a copy of the entry, so moving the password out of it leaves the vault's own as it
    // was.
    auto entry = TRY(core.vault->entry(id));
    return field == "password" ? std::move(entry.password) : Secret(std::move(entry.username));
}

// Each copy gets a Secret of its own, whose address tells it apart from a later copy of the same
// text. The vault only refers to it weakly; the waiting task is what keeps it alive.
Result<> vault_copy(Core& core, std::string id, std::string field)
{
    TRY(vault_of(core));
    auto text = std::make_shared<Secret>(TRY(text_to_copy(core, id, field)));
    if (text->empty())
        return said("There is nothing to copy.");
    // Comes before the note in the vault and the task: where the clipboard refuses the text,
    // nothing is left to take back.
    TRY(core.system.clipboard->copy_secret(*text));
    core.vault->copied.set(text);
    // The task refers to core, which has to outlive it, and shares the text.
    core.run([&core, text] {
        (void)core.clock->wait(on_clipboard); // or until the program ends
        // Copied once more, it stays for its whole time again.
        auto latest = core.vault->copied.copy().lock();
        // Copied at 0 s and again at 15 s, the first task wakes at 20 s, finds another Secret with
        // the same text and leaves it; the second takes it back at 35 s. After a copy of some
        // other text, each task takes back its own.
        if (!latest || latest == text || latest->reveal() != text->reveal())
            core.system.clipboard->take_back(*text);
    });
    return {};
}

// Keys are asked for only when turning it on, so it can be turned off without them.
Result<> vault_phone_copy(Core& core, bool on)
{
    auto* vault = TRY(vault_of(core));
    if (on && !ensure_e2e_keys(core))
        return said("Set up encryption on this PC first: the copy is sealed for your own devices.");
    return vault->set_phone_copy(on);
}

// The functions behind these do not check for the add-on themselves, so each handler does it
// first.
void add_share_commands(Commands& commands)
{
    commands.add("vault_shares", [](Core& core) -> Result<SharesView> {
        TRY(vault_of(core));
        return list_shares(core);
    });
    commands.add("vault_share_send",
                 [](Core& core, std::string id, std::string to, std::optional<std::string> name) -> Result<> {
                     TRY(vault_of(core));
                     return send_share(core, id, to, name.value_or(""));
                 });
    commands.add("vault_share_accept", [](Core& core, std::string id) -> Result<std::string> {
        TRY(vault_of(core));
        return accept_share(core, id);
    });
    commands.add("vault_share_forget", [](Core& core, std::string id) -> Result<> {
        TRY(vault_of(core));
        return forget_share(core, id);
    });
}

}

void add_vault_commands(Commands& commands)
{
    // Without the add-on even the status is an error, not an empty answer.
    commands.add("vault_status",
                 [](Core& core) -> Result<VaultStatus> { return TRY(vault_of(core))->status(); });
    commands.add("vault_create", [](Core& core, Secret password) -> Result<> {
        return TRY(vault_of(core))->create(password);
    });
    commands.add("vault_unlock", [](Core& core, Secret password) -> Result<> {
        return TRY(vault_of(core))->unlock(password);
    });
    commands.add("vault_change_password", [](Core& core, Secret current, Secret wanted) -> Result<> {
        return TRY(vault_of(core))->change_password(current, wanted);
    });
    commands.add("vault_settings", [](Core& core, std::uint32_t minutes) -> Result<> {
        return TRY(vault_of(core))->set_auto_lock(minutes);
    });
    commands.add("vault_lock", vault_lock);
    commands.add("vault_wipe", vault_wipe);

    commands.add("vault_list", [](Core& core, std::string query) -> Result<std::vector<EntryRow>> {
        return TRY(vault_of(core))->list(query);
    });
    // Gives the whole entry with password, notes and two-factor secret; the rows of vault_list
    // leave those out.
    commands.add("vault_get", [](Core& core, std::string id) -> Result<VaultEntry> {
        return TRY(vault_of(core))->entry(id);
    });
    commands.add("vault_save", [](Core& core, EntryInput entry) -> Result<std::string> {
        return TRY(vault_of(core))->save_entry(std::move(entry));
    });
    commands.add("vault_delete", [](Core& core, std::string id) -> Result<> {
        return TRY(vault_of(core))->delete_entry(id);
    });
    commands.add("vault_import", vault_import);
    commands.add("vault_export", vault_export);
    commands.add("vault_totp", vault_totp);
    commands.add("vault_audit", vault_audit);
    commands.add("vault_copy", vault_copy);
    commands.add("vault_phone_copy", vault_phone_copy);
    add_share_commands(commands);
}

}
