/*
 * Seals items for a channel under the key of one epoch and opens them again. Short texts become
 * one marked envelope, while a document is cut into slices that travel as separate envelopes and
 * are put together only if the whole set agrees. Opening reads the epoch from the envelope, picks
 * the key by it, checks the signature if an author is given, and then decrypts with the kind and
 * channel that the caller expects. The channel's key itself reaches a member inside a direct
 * envelope, and is accepted only for the channel and epoch it names.
 */
#include "e2e/formats/channel.h"

#include <algorithm>

#include "base/argument.h"
#include "e2e/formats/fields.h"

namespace pexlo {

namespace {

// "G", 1, author, epoch, nonce: that is the header. Then the ciphertext and the signature.
constexpr std::string_view mark = "G\x01", text_mark = "e2g1.", signed_label = "pexlo-e2e-group-v1";
// Each offset is the sum of the fields before it: 2 for the mark, 16 for the author makes 18, 4
// for the epoch makes 22, 12 for the nonce makes 34.
constexpr std::size_t author_at = 2, epoch_at = 18, nonce_at = 22, header_size = 34;
// An envelope around an empty text: 34 + 16 + 64 = 114 bytes. Whatever passes this minimum can be
// cut at the offsets above without a range check.
constexpr std::size_t shortest = header_size + crypto::tag_size + crypto::signature_size;
constexpr std::size_t longest_text = 8192;

// A document is its mark and envelopes, each behind its length. Inside each: 1, the part's index, the number
// of parts, the document's id, a slice.
constexpr std::string_view document_mark = "E2DG\x01", document_kind = "doc";
// The longest document makes 21 parts, so index and count each fit in their single byte. A larger
// limit or a smaller slice has to keep the count below 256.
constexpr std::size_t longest_document = 1'000'000, slice_size = 49152;
constexpr std::size_t document_id_size = 8, part_header_size = 3 + document_id_size;

const auto unopenable = std::unexpected(OpenFailure::Unopenable);

// Never written down: an envelope that is moved to another kind or channel just does not open.
Bytes context_of(std::string_view kind, std::string_view channel)
{
    return joined(kind, "|", channel);
}

Result<Bytes> seal_group_message(const OwnIdentity& author, const ChannelEpoch& place, std::string_view kind,
                                 std::string_view plaintext)
{
    auto context = context_of(kind, place.channel);
    auto nonce = TRY(draw(crypto::nonce_size));
    auto envelope = joined(mark, author.user_id, big_endian(place.epoch), nonce.reveal());
    // The header is copied into the associated data before the ciphertext is appended, so that
    // data is exactly header and context. open_group_blob has to rebuild the same bytes or nothing
    // decrypts.
    TRY(crypto::encrypt_onto(envelope, *place.key, nonce.reveal(), joined(envelope, context), plaintext));
    envelope += author.keys.signing_key.sign(joined(signed_label, context, envelope));
    return envelope;
}

// The signature shows which key signed, and the id comparison ties that to the account the header
// names. One fitting key is enough, and an empty list refuses everything. The content must already
// have passed the minimum length.
bool is_signed_by(const ExpectedAuthor& author, std::string_view context, std::string_view content,
                  std::string_view signature)
{
    auto signed_bytes = joined(signed_label, context, content);
    return content.substr(author_at, user_id_size) == author.user_id &&
           std::ranges::any_of(author.sign_keys, [&](const Bytes& key) {
               return crypto::verify(key, signed_bytes, signature);
           });
}

Opened<Bytes> open_parts(const KeysByEpoch& keys, std::string_view channel, std::string_view parts)
{
    Bytes document, count_and_id;
    std::size_t index = 0;
    for (; !parts.empty(); ++index) {
        // The size is tested first so that the subtraction cannot wrap. A length of 0xffffffff is
        // then simply larger than what is left and is refused.
        if (parts.size() < 4 || number_at(parts, 0) > parts.size() - 4)
            return unopenable;
        auto envelope = parts.substr(4, number_at(parts, 0));
        parts.remove_prefix(4 + envelope.size());
        auto part = TRY(open_group_blob(keys, nullptr, document_kind, channel, envelope));
        if (part.size() < part_header_size || part[0] != 1 || static_cast<unsigned char>(part[1]) != index)
            return unopenable;
        // The first part sets the count and id that the others must repeat, so parts of two
        // documents do not mix even where their indexes would fit.
        if (index == 0)
            count_and_id = part.substr(2, 1 + document_id_size);
        if (part.compare(2, count_and_id.size(), count_and_id) != 0)
            return unopenable;
        document.append(part, part_header_size);
    }
    // The index now equals the number of parts read, so a document cut between two parts fails
    // here. Without the test for zero, an empty list would pass: the empty string's terminator
    // reads as a count of 0.
    if (index == 0 || static_cast<unsigned char>(count_and_id[0]) != index)
        return unopenable;
    return document;
}

ChannelKey key_in(const Secret& plaintext, std::string_view channel, std::uint32_t epoch)
{
    // The epoch beside a wrapped key is outside the envelope, so both channel and epoch are
    // compared with what was sealed inside. A key under the wrong epoch would make that epoch's
    // items unopenable.
    auto payload = from_json<KeyPayload>(plaintext.reveal());
    if (!payload || payload->c != channel || payload->e != epoch)
        return nullptr;
    auto key = decode_key32(payload->k.reveal());
    return key ? std::make_shared<const Secret>(std::move(*key)) : nullptr;
}

// For what stands between "<" and ">".
std::optional<std::string_view> mention_in(std::string_view token)
{
    // Roles also begin with "@", so they are tried before usernames. A username is checked in
    // lower case but returned as it was typed.
    if (token.starts_with("@&") && is_uuid_text(token.substr(2)))
        return "@role";
    if (token.starts_with('#') && is_uuid_text(token.substr(1)))
        return "#channel";
    if (token.starts_with('@') && validate_username(ascii_lower(token.substr(1))))
        return token;
    return std::nullopt;
}

}

bool is_group_kind(std::string_view kind)
{
    constexpr std::string_view kinds[] = {"msg",   "doc",   "todo",  "note",  "poll",   "title",
                                          "prize", "event", "about", "party", "option", "signal"};
    return std::ranges::count(kinds, kind);
}

bool is_group_text(std::string_view body)
{
    return body.starts_with(text_mark);
}

Result<std::string> seal_group_text(const OwnIdentity& author, const ChannelEpoch& place,
                                    std::string_view kind, std::string_view text)
{
    if (text.size() > longest_text)
        return said("That is too long to send.");
    return joined(text_mark, base64url_encode(TRY(seal_group_message(author, place, kind, text))));
}

std::optional<Bytes> decode_group_text(std::string_view text)
{
    if (!is_group_text(text))
        return std::nullopt;
    return base64url_decode(text.substr(text_mark.size()));
}

// The epoch is a bare claim at this point. It becomes reliable once the envelope decrypts, since
// the header is part of the associated data.
std::optional<std::uint32_t> group_message_epoch(std::string_view envelope)
{
    if (envelope.size() < shortest || !envelope.starts_with(mark))
        return std::nullopt;
    return number_at(envelope, epoch_at);
}

Opened<Bytes> open_group_blob(const KeysByEpoch& keys, const ExpectedAuthor* author, std::string_view kind,
                              std::string_view channel, std::string_view envelope)
{
    auto epoch = group_message_epoch(envelope);
    if (!epoch)
        return unopenable;
    // An epoch without a key gets its own failure, so the caller can tell a key not held from a
    // broken envelope. Keys in the map must not be null, as the one found is dereferenced below.
    auto key = keys.find(*epoch);
    if (key == keys.end())
        return std::unexpected(OpenFailure::NoChannelKey);

    auto context = context_of(kind, channel);
    auto content = envelope.substr(0, envelope.size() - crypto::signature_size);
    // The signature covers the ciphertext, so a wrong author is turned away before anything is
    // decrypted.
    if (author && !is_signed_by(*author, context, content, envelope.substr(content.size())))
        return unopenable;
    auto plaintext =
        crypto::decrypt(*key->second, content.substr(nonce_at, crypto::nonce_size),
                        joined(content.substr(0, header_size), context), content.substr(header_size));
    if (!plaintext)
        return unopenable;
    return *std::move(plaintext);
}

Result<std::string> seal_group_doc(const OwnIdentity& author, const ChannelEpoch& place,
                                   std::string_view document)
{
    if (document.size() > longest_document)
        return said("That page is too big to be saved.");
    auto id = TRY(draw(document_id_size));
    // Rounds up: 98,304 bytes make 2 parts, 98,305 make 3. An empty document still gets one part,
    // because open_parts refuses a document with none.
    auto count = std::max<std::size_t>(1, (document.size() + slice_size - 1) / slice_size);
    Bytes sealed(document_mark);
    for (std::size_t index = 0; index < count; ++index) {
        auto part = joined(Bytes{1, static_cast<char>(index), static_cast<char>(count)}, id.reveal(),
                           document.substr(index * slice_size, slice_size));
        auto envelope = TRY(seal_group_message(author, place, document_kind, part));
        sealed += big_endian(static_cast<std::uint32_t>(envelope.size()));
        sealed += envelope;
    }
    return base64_encode(sealed);
}

std::optional<Opened<Bytes>> open_group_doc(const KeysByEpoch& keys, std::string_view channel,
                                            std::string_view text)
{
    auto sealed = base64_decode(text);
    if (!sealed || !sealed->starts_with(document_mark))
        return std::nullopt;
    return open_parts(keys, channel, std::string_view(*sealed).substr(document_mark.size()));
}

Result<std::string> wrap_channel_key(const OwnIdentity& sender, const UserId& member_id,
                                     std::string_view member_enc, const ChannelEpoch& place)
{
    Secret payload(to_json(
        KeyPayload{.c = place.channel, .e = place.epoch, .k = Secret(base64_encode(place.key->reveal()))}));
    return base64_encode(TRY(seal_direct_message(sender, member_id, member_enc, payload.reveal())));
}

ChannelKey open_wrapped_channel_key(const OwnIdentity& reader, const ExpectedAuthor& sender,
                                    std::string_view channel, const WrappedKey& wrapped)
{
    auto envelope = base64_decode(wrapped.wrapped).value_or("");
    auto parties = direct_message_parties(envelope);
    // open_direct_message checks the signature but not whose id the header carries, so the sender
    // is compared here. Undecodable base64 has become an empty envelope, which has no parties.
    if (!parties || parties->sender != sender.user_id)
        return nullptr;
    auto plaintext = open_direct_message_by_any(reader, sender.sign_keys, envelope);
    return plaintext ? key_in(*plaintext, channel, wrapped.epoch) : nullptr;
}

ChannelKey open_unproved_channel_key(const OwnIdentity& reader, std::string_view channel,
                                     const WrappedKey& wrapped)
{
    auto plaintext = open_unproved_message(reader, base64_decode(wrapped.wrapped).value_or(""));
    return plaintext ? key_in(*plaintext, channel, wrapped.epoch) : nullptr;
}

std::string escape_group_text(std::string_view text)
{
    constexpr std::size_t longest_token = 40; // a role's, with its brackets
    std::string shown;
    while (!text.empty()) {
        // The longest mention is "<@&", 36 characters and ">", which is 40. A "<" without a ">" in
        // that reach is copied as an ordinary character, and the scan moves on by one, so in
        // "<<@&…>" the inner mention is still found.
        auto end = text.starts_with('<') ? text.substr(0, longest_token).find('>') : text.npos;
        auto mention = end == text.npos ? std::nullopt : mention_in(text.substr(1, end - 1));
        shown += mention.value_or(text.substr(0, 1));
        text.remove_prefix(mention ? end + 1 : 1);
    }
    // Splitting into words and joining them with single blanks removes line breaks and leading
    // blanks.
    std::string line;
    for (auto word : words(shown))
        line.append(line.empty() ? "" : " ").append(word);
    return line;
}

}
