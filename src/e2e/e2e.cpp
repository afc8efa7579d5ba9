/*
 * Registers the encryption commands and sets up core.e2e, the state that they share. The commands
 * are thin: they check the window or the arguments where needed and pass on to the code for the
 * account's keys, other people's keys or the hand-over between devices. Those that show or replace
 * the account's keys, or steer a hand-over, require the main window first. make_e2e has to run
 * before the hand-over is used, since that is reached through core.e2e.
 */
#include "e2e/e2e.h"

#include "base/argument.h"
#include "base/text.h"
#include "e2e/channels/commands.h"
#include "e2e/handover/handover.h"
#include "e2e/keys/own_keys.h"
#include "e2e/keys/peers.h"
#include "platform/clipboard.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr std::size_t longest_recovery_text = 80;

E2eStatus e2e_status(Core& core)
{
    // Only "unknown" leads to the set-up, which may wait; any other state goes back as the
    // snapshot has it.
    auto status = e2e_status_snapshot(core);
    return status.state == "unknown" ? setup_e2e_keys(core) : status;
}

Result<PeerSafety> e2e_peer(Core& core, std::string username)
{
    TRY(validate_username(username));
    return peer_e2e_status(core, username);
}

Result<PeerSafety> e2e_peer_trust(Core& core, std::string username, bool verified, bool accept_new)
{
    TRY(validate_username(username));
    // accept_new wins: with both flags set this is AcceptNew, and verified counts only without it.
    TRY(trust_peer(core, username,
                   accept_new ? Trust::AcceptNew
                   : verified ? Trust::Verified
                              : Trust::Unverified));
    core.emit(events::e2e_changed); // The chat may stand open in another window too.
    return peer_e2e_status(core, username);
}

Result<RecoveryKey> e2e_recovery_key(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    return recovery_key_view(core);
}

// Marked as a secret, which no page can do: clipboard histories would keep it on the disk.
Result<> e2e_recovery_copy(Core& core, Secret key)
{
    return core.system.clipboard->copy_secret(key);
}

Result<> e2e_confirm_recovery(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    confirm_recovery_saved(core);
    return {};
}

Result<E2eStatus> e2e_reset(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    return reset_e2e_keys(core);
}

Result<E2eStatus> e2e_restore(Core& core, const WindowPtr& window, Secret key)
{
    TRY(require_main_window(window));
    // Anything over 80 bytes is refused before restore_e2e_keys sees it.
    if (key.size() > longest_recovery_text)
        return rejected(403);
    return restore_e2e_keys(core, key);
}

Result<std::string> e2e_seal_kept(Core& core, std::string text)
{
    // e2e_open_kept undoes these steps in reverse. Changing one of the two alone would leave texts
    // kept earlier unopenable.
    return base64_encode(TRY(crypto::seal(TRY(key_for_kept_texts(core)), {}, text)));
}

// None when it was sealed for an account or with keys that this PC has no longer.
Result<std::optional<std::string>> e2e_open_kept(Core& core, std::string sealed)
{
    // A missing key is an error, whereas a text that does not open gives none. What is not base64
    // goes on as empty input instead of failing here.
    return crypto::open(TRY(key_for_kept_texts(core)), {}, base64_decode(sealed).value_or(""));
}

Result<LinkFlow> link_state(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    return core.e2e->handover->flow();
}

// The way is fixed at registration, so it is picked by the command's name and never passed as an
// argument.
template <Handover::Way way>
Result<LinkFlow> link_start(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    return core.e2e->handover->start(way);
}

Result<LinkFlow> link_phone_answer(Core& core, const WindowPtr& window, bool allow)
{
    TRY(require_main_window(window));
    if (allow)
        return core.e2e->handover->allow();
    // Refusing drops the hand-over just as link_cancel does, and an empty flow goes back.
    core.e2e->handover->cancel();
    return LinkFlow();
}

Result<> link_cancel(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    core.e2e->handover->cancel();
    return {};
}

Result<> link_offer_seen(Core& core, const WindowPtr& window)
{
    TRY(require_main_window(window));
    mark_phone_offered(core);
    return {};
}

}

void take_keys_after_pairing(Core& core, PhoneLink link)
{
    // The Stay is made at the call, not when the task runs. Captures are const in this lambda, so
    // the link sits behind a pointer to be moved out; the task can therefore use it only once.
    core.run([stay = Stay(core), offered = std::make_shared<PhoneLink>(std::move(link))] {
        stay.core.e2e->handover->take_keys_after_pairing(stay, std::move(*offered));
    });
}

void link_poll_announced(Core& core)
{
    core.e2e->handover->poll_announced();
}

void make_e2e(Core& core)
{
    // Has to be in place before the Handover is stored in it and before a sign-out can reach the
    // listener, which uses it as well.
    core.e2e = std::make_shared<E2e>();
    core.e2e->handover = std::make_shared<Handover>(core);
    core.signed_out.listen([&core](SignOut who) {
        forget_e2e_on_sign_out(core, who);
        core.e2e->handover->forget();
    });
}

void add_e2e_commands(Commands& commands)
{
    commands.add("e2e_status", e2e_status);
    commands.add("e2e_peer", e2e_peer);
    commands.add("e2e_peer_trust", e2e_peer_trust);
    commands.add("e2e_recovery_key", e2e_recovery_key);
    commands.add("e2e_recovery_copy", e2e_recovery_copy);
    commands.add("e2e_confirm_recovery", e2e_confirm_recovery);
    commands.add("e2e_reset", e2e_reset);
    commands.add("e2e_restore", e2e_restore);
    commands.add("e2e_seal_kept", e2e_seal_kept);
    commands.add("e2e_open_kept", e2e_open_kept);
    commands.add("link_state", link_state);
    commands.add("link_unlock_start", link_start<Handover::Way::ShowCodeToHolder>);
    commands.add("link_unlock_ask", link_start<Handover::Way::AskHolder>);
    commands.add("link_phone_start", link_start<Handover::Way::ShowCodeToNewcomer>);
    commands.add("link_phone_answer", link_phone_answer);
    commands.add("link_cancel", link_cancel);
    commands.add("link_offer_seen", link_offer_seen);
    add_channel_key_commands(commands);
}

}
