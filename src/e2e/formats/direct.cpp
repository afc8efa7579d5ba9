/*
 * Seals a text once under a random content key and wraps that key twice, for the recipient and for
 * the sender, so both can read the same envelope. Opening checks the signature over everything
 * before it, unwraps the copy meant for the reader, and decrypts the body with it. The chat
 * functions add a text mark and base64url around this, and turn each way of failing into a reason
 * that can be shown. The order of the two wrapped keys is a convention that sealing and opening
 * share.
 */
#include "e2e/formats/direct.h"

#include "e2e/formats/fields.h"

namespace pexlo {

namespace {

// "M", 1, sender, recipient, a key made for this envelope, the nonce: that is the header. Then the content
// key for the recipient and for the sender, the body's length, the body, the signature.
constexpr std::string_view mark = "M\x01", text_mark = "e2e1.", signed_label = "pexlo-e2e-msg-v1";
// Running sums again: 2, then two ids of 16 give 18 and 34, a 32-byte key gives 66, a 12-byte
// nonce gives 78.
constexpr std::size_t sender_at = 2, recipient_at = 18, ephemeral_at = 34, nonce_at = 66, header_size = 78;
constexpr std::size_t wrapped_size = crypto::key_size + crypto::tag_size;
// Two wrapped keys of 48 bytes put the length at 78 + 96 = 174 and the body at 178. With the tag
// and the signature, an empty text takes 258 bytes.
constexpr std::size_t length_at = header_size + 2 * wrapped_size, body_at = length_at + 4;
constexpr std::size_t shortest = body_at + crypto::tag_size + crypto::signature_size;

// A wrapping key is used once.
constexpr std::string_view zero_nonce("\0\0\0\0\0\0\0\0\0\0\0\0", crypto::nonce_size);

// The ephemeral key and the reader's public key both go into the derivation, so the two wrapped
// copies in one envelope are under different keys. This is what allows the constant nonce.
Secret wrap_key(const Secret& shared, std::string_view ephemeral, std::string_view reader_enc)
{
    return crypto::hkdf(joined(ephemeral, reader_enc), shared.reveal(), "pexlo-e2e-v1 wrap");
}

}

Result<Bytes> seal_direct_message(const OwnIdentity& sender, const UserId& recipient_id,
                                  std::string_view recipient_enc, std::string_view plaintext)
{
    if (plaintext.size() > longest_plaintext || recipient_id.size() != user_id_size)
        return seal_error(SealError::Unknown);
    auto ephemeral_secret = TRY(draw(crypto::key_size));
    auto content_key = TRY(draw(crypto::key_size));
    auto nonce = TRY(draw(crypto::nonce_size));
    auto ephemeral = crypto::x25519_public(ephemeral_secret);

    auto header = joined(mark, sender.user_id, recipient_id, ephemeral, nonce.reveal());
    auto envelope = header;
    // The recipient's copy comes first, and open_unproved_message finds its copy by that order.
    // The second copy lets the sender read the message later, although the ephemeral secret is
    // gone.
    for (auto reader : {recipient_enc, std::string_view(sender.keys.published.enc)}) {
        auto shared = crypto::x25519(ephemeral_secret, reader);
        if (!shared)
            return seal_error(SealError::Content);
        TRY(crypto::encrypt_onto(envelope, wrap_key(*shared, ephemeral, reader), zero_nonce, {},
                                 content_key.reveal()));
    }
    // The length includes the tag, so "hello" is written as 21.
    envelope += big_endian(static_cast<std::uint32_t>(plaintext.size() + crypto::tag_size));
    // Only the header is bound to the body by encryption. The wrapped keys and the length are
    // covered by the signature that follows.
    TRY(crypto::encrypt_onto(envelope, content_key, nonce.reveal(), header, plaintext));
    envelope += sender.keys.signing_key.sign(joined(signed_label, envelope));
    return envelope;
}

std::optional<DirectParties> direct_message_parties(std::string_view envelope)
{
    if (envelope.size() < shortest || !envelope.starts_with(mark))
        return std::nullopt;
    return DirectParties{UserId(envelope.substr(sender_at, user_id_size)),
                         UserId(envelope.substr(recipient_at, user_id_size))};
}

Result<Secret> open_direct_message(const OwnIdentity& reader, std::string_view sender_sign,
                                   std::string_view envelope)
{
    auto parties = direct_message_parties(envelope);
    if (!parties)
        return seal_error(SealError::Unknown);
    auto content = envelope.substr(0, envelope.size() - crypto::signature_size);
    if (!crypto::verify(sender_sign, joined(signed_label, content), envelope.substr(content.size())))
        return seal_error(SealError::Signature);
    return open_unproved_message(reader, envelope);
}

// Opens without looking at the signature, so the sender named in the header is just a claim unless
// the caller has checked it, as open_direct_message does first.
Result<Secret> open_unproved_message(const OwnIdentity& reader, std::string_view envelope)
{
    auto parties = direct_message_parties(envelope);
    if (!parties)
        return seal_error(SealError::Unknown);
    auto content = envelope.substr(0, envelope.size() - crypto::signature_size);
    // Picks the wrapped copy: offset 78 for the recipient, 126 for the sender. An account that
    // writes to itself counts as recipient, and either copy would serve it.
    bool received = reader.user_id == parties->recipient;
    auto ephemeral = content.substr(ephemeral_at, crypto::key_size);
    auto shared = crypto::x25519(reader.keys.x25519_secret, ephemeral);
    if (!shared || (!received && reader.user_id != parties->sender))
        return seal_error(SealError::Content);
    auto content_key =
        crypto::decrypt_secret(wrap_key(*shared, ephemeral, reader.keys.published.enc), zero_nonce, {},
                               content.substr(header_size + (received ? 0 : wrapped_size), wrapped_size));
    if (!content_key)
        return seal_error(SealError::Content);

    auto body = content.substr(body_at);
    // Compared with the bytes that are really there, so bytes added or cut are reported as a
    // malformed envelope before decryption is tried.
    if (number_at(content, length_at) != body.size())
        return seal_error(SealError::Unknown);
    auto plaintext = crypto::decrypt_secret(*content_key, content.substr(nonce_at, crypto::nonce_size),
                                            content.substr(0, header_size), body);
    if (!plaintext)
        return seal_error(SealError::Content);
    return *std::move(plaintext);
}

std::optional<Secret> open_direct_message_by_any(const OwnIdentity& reader,
                                                 std::span<const Bytes> sender_keys,
                                                 std::string_view envelope)
{
    for (const auto& key : sender_keys)
        if (auto plaintext = open_direct_message(reader, key, envelope))
            return *std::move(plaintext);
    return std::nullopt;
}

bool is_direct_text(std::string_view body)
{
    return body.starts_with(text_mark);
}

std::string encode_direct_text(std::string_view envelope)
{
    return joined(text_mark, base64url_encode(envelope));
}

std::optional<DirectParties> direct_text_parties(std::string_view text)
{
    if (!is_direct_text(text))
        return std::nullopt;
    return direct_message_parties(base64url_decode(text.substr(text_mark.size())).value_or(""));
}

Opened<MessagePayload> open_direct_text(const OwnIdentity* identity, bool mine, const PeerKeys* peer,
                                        std::string_view text)
{
    if (!identity)
        return std::unexpected(OpenFailure::NoKeys);
    auto unopenable = std::unexpected(OpenFailure::Unopenable);
    if (!is_direct_text(text) || (!mine && !peer))
        return unopenable;
    auto envelope = base64url_decode(text.substr(text_mark.size())).value_or("");
    auto parties = direct_message_parties(envelope);
    // The sender in the envelope must be the one the chat claims. Otherwise a message from
    // somebody else could be shown as the reader's own, or the other way round.
    if (!parties || parties->sender != (mine ? identity->user_id : peer->user_id))
        return unopenable;

    auto keys = mine ? std::vector{identity->keys.published.sign} : collect_record_keys(*peer);
    for (const auto& key : keys) {
        auto plaintext = open_direct_message(*identity, key, envelope);
        // A signature that does not fit says nothing about the next key. Once one fits, each other
        // outcome is final, which is why the rest of the loop returns.
        if (plaintext == seal_error(SealError::Signature))
            continue;
        // The signature held and the envelope names this account, yet its copy did not unwrap: the
        // friend wrote for other keys of this account.
        if (plaintext == seal_error(SealError::Content) && !mine && parties->recipient == identity->user_id)
            return std::unexpected(OpenFailure::ForOtherKeys);
        if (!plaintext)
            return unopenable;
        auto payload = from_json<MessagePayload>(plaintext->reveal());
        if (!payload)
            return unopenable;
        return *std::move(payload);
    }
    // No accepted key fits. If the peer's keys have changed, the newly published one is tried
    // merely to name the reason; the opened text is dropped and not shown.
    if (!mine && peer->changed && open_direct_message(*identity, peer->published.sign, envelope))
        return std::unexpected(OpenFailure::KeyChanged);
    return unopenable;
}

}
