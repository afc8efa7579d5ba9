/*
 * Lists, sends, accepts and forgets logins shared between accounts. Going out, an entry is copied
 * from the vault, sealed for a friend's verified keys, posted to the service and then noted on the
 * entry. Coming in, an envelope is opened with this account's keys, compared with what the service
 * says about it, saved as a new entry and only then deleted at the service. Listing opens
 * envelopes the same way, but passes on a problem or a few facts and no password. Callers check
 * for the add-on first.
 */
#include "vault/shares.h"

#include <algorithm>

#include <fmt/format.h>

#include "api/client.h"
#include "base/argument.h"
#include "base/text.h"
#include "base/time.h"
#include "core/app_state.h"
#include "e2e/e2e.h"
#include "vault/vault.h"

namespace pexlo {

namespace {

constexpr auto shares_path = "/app/vault/shares";
// In characters. It limits the name kept in the sender's own record; the friend does not get it.
constexpr std::size_t longest_shown_name = 80;

struct OpenedShare {
    SharedEntry entry;
    bool verified = false; // the sender's keys
};

// Each check has its own message, and the first that fails decides. `sender` may be null, which is
// looked at only after damage and a wrong recipient, since those can be told without the sender's
// keys. Nothing of the content is given out before all checks have passed.
Result<OpenedShare> open_share_from(const PeerKeys* sender, const OwnIdentity& me, const IncomingShare& share)
{
    constexpr auto damaged = "It is damaged.";
    const auto& name = share.from.username;

    auto envelope = base64_decode(share.envelope);
    // Sender and recipient are read without any key, so at this point they are only claims.
    auto parties = envelope ? direct_message_parties(*envelope) : std::nullopt;
    if (!parties)
        return said(damaged);
    if (parties->recipient != me.user_id)
        return said("It is not for you.");

    if (!sender)
        return said(fmt::format("{} has no encryption keys any more.", name));
    // New keys are not taken over silently: the person has to accept them in the chat before a
    // share opens.
    if (sender->changed)
        return said(fmt::format("{}'s encryption keys have changed. Check the safety number with them and "
                                "accept the new keys in your chat first.",
                                name));
    if (parties->sender != sender->user_id)
        return said(fmt::format("It does not come from {}.", name));
    // Starts as a signature failure so that the first key is tried. The next key gets its turn
    // only while the signature is what fails; success or any other error stays. Without any keys
    // it ends as not signed.
    Result<Secret> plain = seal_error(SealError::Signature);
    for (const auto& key : collect_record_keys(*sender))
        if (plain == seal_error(SealError::Signature))
            plain = open_direct_message(me, key, *envelope);
    if (plain == seal_error(SealError::Content)) // genuine, but from before the account's present keys
        return said(fmt::format("It is sealed for other keys of yours. Ask {} to share it again.", name));
    if (!plain)
        return said(fmt::format("It is not signed by {}'s keys.", name));

    // The names inside the sealed body must agree with this account and with the sender the
    // service names, though "SAM" will do for "sam". A blank title is refused here, as the vault
    // would not save it.
    auto body = from_json<ShareBody>(plain->reveal());
    if (!body || body->kind != ShareBody{}.kind || !equal_ignoring_ascii_case(body->to, me.username) ||
        !equal_ignoring_ascii_case(body->from, name) || trim(body->entry.title).empty())
        return said(damaged);
    return OpenedShare{std::move(body->entry), sender->pin.verified};
}

Result<OpenedShare> open_incoming_share(Core& core, const OwnIdentity& me, const IncomingShare& share)
{
    const auto& name = share.from.username;
    Signers signers(core, {name});
    auto opened = open_share_from(signers.of(name), me, share);
    // One more try if newer keys of the sender turn up. The keys are asked for again, because the
    // first answer may be the outdated ones.
    if (!opened && signers.renewed(name))
        opened = open_share_from(signers.of(name), me, share);
    if (!opened && gives_way_to_newer_keys(core)) // It may be for these.
        return said("Set up encryption on this PC to open it.");
    return opened;
}

// A share that did not open keeps what the service says of it, and its problem. From an opened one
// the row tells only whether there is a password or a two-factor secret.
IncomingShareRow row_of(const IncomingShare& share, const Result<OpenedShare>& opened)
{
    const auto& from = share.from;
    IncomingShareRow row{.id = share.id,
                         .from = from.username,
                         .fromName = from.displayName.value_or(from.username),
                         .createdAt = share.createdAt,
                         .expiresAt = share.expiresAt};
    if (!opened) {
        row.problem = opened.error().message();
        return row;
    }
    const auto& entry = opened->entry;
    row.title = entry.title;
    row.username = entry.username;
    row.url = entry.url;
    row.hasPassword = !entry.password.empty();
    row.hasTotp = !entry.totp.empty();
    row.verified = opened->verified;
    return row;
}

// For sending and accepting, which cannot go on without keys. Listing does not use it, as it still
// shows its rows then.
Result<Identity> own_keys(Core& core)
{
    auto keys = confirmed_e2e_keys(core);
    if (!keys)
        return said("Set up encryption on this PC first.");
    return keys;
}

// Takes the entry by value so that its secrets can be moved into the body. Keys that were not
// marked verified are refused before anything is sealed.
Result<Bytes> seal_share(const OwnIdentity& me, const PeerKeys& to, VaultEntry entry, std::string at)
{
    if (!to.pin.verified)
        return said(fmt::format("Passwords go only to keys you have checked. Open your chat with {}, compare "
                                "the safety number with them (the lock at the top) and mark it verified - "
                                "then share it.",
                                to.username));
    auto keys = decode_key_pair(to);
    if (!keys)
        return said("Their keys could not be read.");
    // Only these six fields travel; folder, favorite mark, times and share records stay with the
    // sender. The text holds the password in the clear, so it lives in a Secret.
    Secret body(to_json(ShareBody{.from = me.username,
                                  .to = to.username,
                                  .at = std::move(at),
                                  .entry = {entry.title, entry.username, std::move(entry.password), entry.url,
                                            std::move(entry.notes), std::move(entry.totp)}}));
    auto envelope = seal_direct_message(me, to.user_id, keys->enc, body.reveal());
    if (!envelope)
        return said("This login is too big to share.");
    return envelope;
}

Result<> delete_at_service(Core& core, std::string_view id, Unauthorized unauthorized)
{
    // The id becomes part of the path, so something like "../copy" ends here with 400 and no
    // request is made.
    if (!is_uuid_text(id))
        return rejected(400);
    return core.api->send(
        {.unauthorized = unauthorized, .method = "DELETE", .path = fmt::format("{}/{}", shares_path, id)});
}

// Several people may use the vault: the service does not tell one of another's shares.
bool is_of_another_account(Core& core, std::string_view share_id)
{
    auto me = core.app->profile.copy(); // also where its keys are not on this PC
    // A glance does not count as use of the vault. A locked vault gives an empty list, and so the
    // answer no.
    auto logins = core.vault->glance().value_or(std::vector<EntryRow>());
    // A record that does not say who sent it is not taken for another account's.
    return me && std::ranges::any_of(logins, [&](const EntryRow& login) {
               auto sent = std::ranges::find(login.sharedWith, share_id, &SentTo::id);
               return sent != login.sharedWith.end() && !sent->by.empty() && sent->by != me->username;
           });
}

}

Result<SharesView> list_shares(Core& core)
{
    auto shares =
        TRY(core.api->fetch<SharesList>({.unauthorized = Unauthorized::SignsOut, .path = shares_path}));
    // Missing keys do not fail the list: each incoming share then gets a row with that problem,
    // and the outgoing ones show as usual.
    auto me = ensure_e2e_keys(core);
    SharesView view;
    for (const auto& share : shares.incoming)
        view.incoming.push_back(row_of(share, me ? open_incoming_share(core, **me, share)
                                                 : said("Set up encryption on this PC to open it.")));
    for (const auto& [id, to, created, expires] : shares.outgoing)
        view.outgoing.push_back({id, to.username, to.displayName.value_or(to.username), created, expires});
    return view;
}

// The entry, both sides' keys and the sealing come before the request, so whatever fails there has
// sent nothing. The vault must be open at the start.
Result<> send_share(Core& core, std::string_view entry_id, std::string_view username,
                    std::string_view shown_name)
{
    auto entry = TRY(core.vault->entry(entry_id));
    auto me = TRY(own_keys(core));
    auto to = TRY(require_friend_keys(core, username));
    auto now = unix_to_rfc3339_utc(core.clock->unix_seconds());
    auto envelope = TRY(seal_share(*me, to, std::move(entry), now));

    auto answer =
        core.api->fetch<json>({.unauthorized = Unauthorized::SignsOut,
                               .method = "POST",
                               .path = shares_path,
                               .body = {{"to", to.username}, {"envelope", base64_encode(envelope)}}});
    // Looked at before the TRY below, which would pass the bare status on.
    if (!answer && answer.error().status() == 409)
        return said(fmt::format("{} and you have to follow each other to share logins.", to.username));
    auto made = TRY(std::move(answer));

    // It is on its way, also where the vault was locked meanwhile and cannot note that.
    shown_name = first_chars(trim(shown_name), longest_shown_name);
    (void)core.vault->record_share_sent(
        entry_id, {.id = made.is_object() && made["id"].is_string() ? made["id"].get<std::string>() : "",
                   .to = to.username,
                   .toName = shown_name.empty() ? to.username : std::string(shown_name),
                   .at = now,
                   .by = me->username});
    return {};
}

// The share is fetched anew by its id, so one that was taken or withdrawn since the list was shown
// is noticed here.
Result<std::string> accept_share(Core& core, std::string_view share_id)
{
    auto shares =
        TRY(core.api->fetch<SharesList>({.unauthorized = Unauthorized::SignsOut, .path = shares_path}));
    auto share = std::ranges::find(shares.incoming, share_id, &IncomingShare::id);
    if (share == shares.incoming.end())
        return said("It is not there any more.");
    auto me = TRY(own_keys(core));
    auto entry = TRY(open_incoming_share(core, *me, *share)).entry;

    auto shown_name = share->from.displayName.value_or("");
    SentBy sender{.from = share->from.username,
                  .fromName = trim(shown_name).empty() ? share->from.username : shown_name};
    // Saved before it is deleted at the service: with the vault locked this fails, and the share
    // is still there for another try. The deletion's own result is ignored, since the login is in
    // the vault by then.
    auto id = TRY(core.vault->save_entry({.title = entry.title,
                                          .username = entry.username,
                                          .password = std::move(entry.password),
                                          .url = entry.url,
                                          .notes = std::move(entry.notes),
                                          .totp = std::move(entry.totp)},
                                         std::move(sender)));
    (void)delete_at_service(core, share_id, Unauthorized::IsRejected);
    return id;
}

// The record in the vault goes only if the service deleted the share or answers 404, and the 404
// does not count where the record names another account as the sender. After any other failure the
// record stays, so it can be tried again.
Result<> forget_share(Core& core, std::string_view share_id)
{
    auto deleted = delete_at_service(core, share_id, Unauthorized::SignsOut);
    // What the service does not know the friend has taken, or it has expired.
    if (!deleted && (deleted != rejected(404) || is_of_another_account(core, share_id)))
        return deleted;
    (void)core.vault->forget_share(share_id);
    return {};
}

}
