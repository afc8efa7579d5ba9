/*
 * Checks the sealed formats from outside: what was sealed opens for the right reader, and each
 * change of person, place, kind, length or order is refused with the expected reason. The cases
 * share three identities, one channel key and one file key, made once at the start and not altered
 * afterwards. Several tests build or re-sign envelopes by hand, so the layout and labels repeated
 * here must be changed together with the formats. The last test throws random damage at nearly all
 * the openers.
 */
#include <gmock/gmock.h>
#include <random>

#include "e2e/fake/fake_keys.h"
#include "e2e/formats/fields.h"
#include "e2e/formats/handoff.h"

namespace pexlo {
namespace {

// Uses the same rule for the user id as FakeKeys::add, without needing a service.
OwnIdentity person(const std::string& name)
{
    return {name, generate_e2e_identity(1).value(), sha256(name).substr(0, 16)};
}

// Ann writes, bob reads, and eve has sound keys but no part in the exchange. The channel's key map
// is built from `general`, so it has to stay below it.
const OwnIdentity ann = person("ann"), bob = person("bob"), eve = person("eve");
const ChannelEpoch general{"general", 3, std::make_shared<const Secret>(Bytes(32, 'c'))};
const KeysByEpoch channel_keys{{3, general.key}};
const auto unopenable = std::unexpected(OpenFailure::Unopenable);

Bytes for_bob(std::string_view plaintext)
{
    return seal_direct_message(ann, bob.user_id, bob.keys.published.enc, plaintext).value();
}

// What a sender can do who holds a real key and does not keep to the format.
Bytes signed_anew(Bytes envelope)
{
    // Replaces the 64 bytes of signature with a fresh one by ann over the altered content, so that
    // a refusal must come from a later check. Shorter envelopes must not get here, as the
    // subtraction would wrap.
    envelope.resize(envelope.size() - 64);
    return envelope + ann.keys.signing_key.sign("pexlo-e2e-msg-v1" + envelope);
}

// Folds text and failure into one string, so a case can be compared in a single line.
std::string outcome(const Opened<MessagePayload>& opened)
{
    return opened ? opened->t : std::string(spelling(opened.error()));
}

TEST(Identity, TheRecoveryKeyOpensTheBackupHoweverItIsTyped)
{
    auto backup = seal_identity_backup(ann.keys, ann.user_id).value();
    std::string shown(recovery_key_text(ann.keys).reveal());
    EXPECT_THAT(shown, testing::MatchesRegex("([A-Z2-7]{4}-){7}[A-Z2-7]{4}"));
    // Gives back the recovery text of the restored keys, or the error's message. A match therefore
    // shows that the same keys came out, and not merely that something opened.
    auto restore = [&](std::string typed, const UserId& user_id = ann.user_id) {
        auto keys = restore_identity_backup(user_id, Secret(std::move(typed)), backup);
        return keys ? std::string(recovery_key_text(*keys).reveal()) : keys.error().message();
    };
    // Lower case, line breaks for hyphens and a leading no-break space must all be forgiven.
    auto spaced = ascii_lower(shown);
    std::ranges::replace(spaced, '-', '\n');
    EXPECT_EQ(restore("\u00a0" + spaced), shown);
    // A wrong length or a character outside the alphabet is reported as malformed. The well-formed
    // but wrong key below gets as far as the decryption and fails there, as does the right key
    // with another account's id.
    for (auto typed : {shown.substr(1), shown + "A", "0" + shown.substr(1), "é" + shown.substr(1)})
        EXPECT_EQ(restore(typed), spelling(SealError::Unknown)) << typed;
    EXPECT_EQ(restore(std::string(32, 'A')), spelling(SealError::Content));
    EXPECT_EQ(restore(shown, bob.user_id), spelling(SealError::Content));
}

TEST(Identity, ACertificateHoldsForOneAccountAndGenerationOnly)
{
    auto good = published_identity(ann);
    EXPECT_EQ(verify_published_identity(good)->keys, ann.keys.published);
    auto neutral = '\x01' + Bytes(31, '\0');
    // Each copy departs from the good record in one respect: account, generation, encryption key,
    // a key of 31 bytes, and last a signing key and certificate made of fixed bytes. Those have
    // the right lengths, 32 and 64, so length alone cannot refuse them.
    std::vector<E2eIdentity> forged(5, good);
    forged[0].userId = published_identity(bob).userId;
    forged[1].generation++;
    forged[2].enc = published_identity(eve).enc;
    forged[3].enc = base64_encode(Bytes(31, 'e'));
    forged[4].sign = base64_encode(neutral), forged[4].certificate = base64_encode(neutral + Bytes(32, '\0'));
    for (const auto& record : forged)
        EXPECT_FALSE(verify_published_identity(record));
}

TEST(Pins, TheEightLatestKeysGoOnCounting)
{
    auto peer = accepted_keys(ann);
    std::vector<Bytes> keys{ann.keys.published.sign};
    // Nine rounds after ann's own key make ten in all, newest first. Dropping the oldest leaves
    // nine: the present key and the eight before it.
    for (char round = 0; round < 9; ++round) {
        keys.insert(keys.begin(), Bytes(32, round));
        // Set again in each round, so the last expectation shows that accepting a new identity
        // clears the mark.
        peer.pin.verified = true;
        peer.pin = accept_new_identity(peer.pin, {keys[0], keys[0], 2});
    }
    keys.pop_back();
    EXPECT_EQ(collect_record_keys(peer), keys);
    EXPECT_FALSE(peer.pin.verified);
}

TEST(Direct, BothPartiesReadItAndNobodyElse)
{
    // The smallest and the largest text. The 258 bytes on top are 78 of header, 96 of wrapped
    // keys, 4 of length, 16 of tag and 64 of signature.
    for (std::size_t size : {0, 65536}) {
        auto envelope = for_bob(Bytes(size, 'x'));
        EXPECT_EQ(envelope.size(), size + 258);
        for (const auto* reader : {&ann, &bob})
            EXPECT_EQ(open_direct_message(*reader, ann.keys.published.sign, envelope)->reveal(),
                      Bytes(size, 'x'));
        // The signature is good, so eve gets past it and fails because she is neither sender nor
        // recipient.
        EXPECT_EQ(open_direct_message(eve, ann.keys.published.sign, envelope),
                  seal_error(SealError::Content));
    }
    EXPECT_FALSE(seal_direct_message(ann, bob.user_id, bob.keys.published.enc, Bytes(65537, 'x')));
    EXPECT_EQ(seal_direct_message(ann, bob.user_id, Bytes(32, '\0'), "x"), seal_error(SealError::Content));
}

TEST(Direct, ASignedEnvelopeThatLiesDoesNotOpen)
{
    auto open = [](const Bytes& envelope) {
        return open_direct_message(bob, ann.keys.published.sign, signed_anew(envelope));
    };
    // The length stands at offset 174 and is truly 21 for "hello", so 20 and 22 are its nearest
    // neighbours. Signing anew lets the envelope reach the length check.
    for (std::uint32_t length : {0u, 20u, 22u, 0xffffffffu})
        EXPECT_EQ(open(for_bob("hello").replace(174, 4, big_endian(length))), seal_error(SealError::Unknown));

    // Under a key of small order everybody arrives at the same secret, so this one is sound in every other
    // way.
    Bytes zeros(32, '\0'), nonce(12, '\0');
    Secret content_key(Bytes(32, 'k'));
    auto header = joined("M\x01", ann.user_id, bob.user_id, zeros, nonce);
    auto wrap_key = crypto::hkdf(zeros + bob.keys.published.enc, zeros, "pexlo-e2e-v1 wrap");
    Bytes wrapped, body;
    ASSERT_TRUE(crypto::encrypt_onto(wrapped, wrap_key, nonce, "", content_key.reveal()));
    ASSERT_TRUE(crypto::encrypt_onto(body, content_key, nonce, header, ""));
    // Both wrapped slots hold the same bytes, the length 16 is the tag of an empty body, and the
    // 64 filler bytes only make room for signed_anew to replace them.
    EXPECT_EQ(open(joined(header, wrapped, wrapped, big_endian(16), body, Bytes(64, 's'))),
              seal_error(SealError::Content));
}

TEST(Direct, ATextSaysWhyItStaysShut)
{
    auto text = direct_text(ann, bob, {.t = "hi"});
    auto from_ann = accepted_keys(ann), from_eve = accepted_keys(eve), changed = from_ann;
    // With eve's pin, ann's signing key is no longer among the accepted ones, while the published
    // keys are still ann's. Together with the flag, that is the one case that reads "changed".
    changed.pin = from_eve.pin, changed.changed = true;
    // The right keys under the wrong account id: the comparison of the sender refuses it before a
    // key is tried.
    auto renamed = from_ann;
    renamed.user_id = eve.user_id;
    EXPECT_EQ(outcome(open_direct_text(&bob, false, &from_ann, text)), "hi");
    EXPECT_EQ(outcome(open_direct_text(&ann, true, nullptr, text)), "hi");
    EXPECT_EQ(outcome(open_direct_text(nullptr, false, &from_ann, text)), "setup");
    EXPECT_EQ(outcome(open_direct_text(&bob, false, &changed, text)), "changed");
    for (const PeerKeys* peer : {&from_eve, &renamed, static_cast<PeerKeys*>(nullptr)})
        EXPECT_EQ(outcome(open_direct_text(&bob, false, peer, text)), "unreadable");
    EXPECT_EQ(outcome(open_direct_text(&bob, true, &from_ann, text)), "unreadable"); // passed off as his own
    // At 60,000 brackets the text still fits into an envelope, so it is opened and then handed to
    // the JSON parser. That has to give up on the nesting with an error and not exhaust the stack.
    auto nested = encode_direct_text(for_bob(R"({"v":1,"x":)" + std::string(60'000, '[')));
    EXPECT_EQ(outcome(open_direct_text(&bob, false, &from_ann, nested)), "unreadable");
}

TEST(Channel, AnItemIsBoundToItsChannelKindEpochAndAuthor)
{
    auto envelope = decode_group_text(seal_group_text(ann, general, "msg", "hi").value()).value();
    // Ann's key stands second, so the first expectation also shows that the search goes on past a
    // key that does not fit.
    ExpectedAuthor author{ann.user_id, {eve.keys.published.sign, ann.keys.published.sign}};
    ExpectedAuthor other_id{eve.user_id, author.sign_keys}, other_key{ann.user_id, {eve.keys.published.sign}};
    EXPECT_EQ(open_group_blob(channel_keys, &author, "msg", "general", envelope), "hi");
    // No author is given here, so it is the decryption that notices the other kind, and in the
    // next line the other channel.
    EXPECT_EQ(open_group_blob(channel_keys, nullptr, "note", "general", envelope), unopenable);
    EXPECT_EQ(open_group_blob(channel_keys, nullptr, "msg", "trade", envelope), unopenable);
    EXPECT_EQ(open_group_blob(channel_keys, &other_id, "msg", "general", envelope), unopenable);
    EXPECT_EQ(open_group_blob(channel_keys, &other_key, "msg", "general", envelope), unopenable);
    // Byte 21 is the last of the big-endian epoch at 18 to 21, so 3 becomes 4 and no key is found.
    // Offering the right key under 4 does not help either, because the header is bound to the
    // ciphertext.
    envelope[21] = 4;
    EXPECT_EQ(open_group_blob(channel_keys, nullptr, "msg", "general", envelope),
              std::unexpected(OpenFailure::NoChannelKey));
    EXPECT_EQ(open_group_blob({{4, general.key}}, nullptr, "msg", "general", envelope), unopenable);
    EXPECT_TRUE(seal_group_text(ann, general, "msg", std::string(8192, 'x')));
    EXPECT_EQ(seal_group_text(ann, general, "msg", std::string(8193, 'x')),
              said("That is too long to send."));

    // Another channel, another sender and another epoch are each refused, although the envelope
    // itself is intact in all three cases.
    WrappedKey wrapped{3, wrap_channel_key(ann, bob.user_id, bob.keys.published.enc, general).value()};
    EXPECT_EQ(*open_wrapped_channel_key(bob, author, "general", wrapped), *general.key);
    EXPECT_FALSE(open_wrapped_channel_key(bob, author, "trade", wrapped));
    EXPECT_FALSE(open_wrapped_channel_key(bob, other_id, "general", wrapped));
    EXPECT_FALSE(open_wrapped_channel_key(bob, author, "general", {4, wrapped.wrapped}));
}

TEST(Channel, ADocumentOpensOnlyWithAllItsPartsInOrder)
{
    auto open = [](std::string_view text) { return open_group_doc(channel_keys, "general", text); };
    // An empty document, exactly one full slice, and the largest that is allowed.
    for (std::size_t size : {0, 49152, 1'000'000})
        EXPECT_EQ(open(seal_group_doc(ann, general, Bytes(size, 'd')).value()).value(), Bytes(size, 'd'));
    EXPECT_EQ(seal_group_doc(ann, general, Bytes(1'000'001, 'd')), said("That page is too big to be saved."));

    // One full part as it is stored: its length of 4, an envelope's overhead of 114, the part's
    // header of 11 and the slice.
    constexpr std::size_t part_size = 4 + 114 + 11 + 49152;
    // Each call seals a new document with an id of its own, so the second half of another call has
    // the right index and count but the wrong id. The 5 skips the document's mark.
    auto parts = [] {
        auto sealed = base64_decode(seal_group_doc(ann, general, Bytes(2 * 49152, 'd')).value()).value();
        return std::pair(sealed.substr(5, part_size), sealed.substr(5 + part_size));
    };
    auto [first, second] = parts();
    EXPECT_TRUE(open(base64_encode("E2DG\x01" + first + second)).value());
    // In order: no parts, the last left off, swapped, one from another document, one too many, a
    // stray byte, a cut part, and a length beyond the end. The mark is intact, so each is a
    // document that does not open, unlike the one below, which is none at all.
    for (auto broken : {Bytes(), first, second + first, first + parts().second, first + second + second,
                        first + second + "x", first + second.substr(0, 500), big_endian(0xffffffff) + first})
        EXPECT_EQ(open(base64_encode("E2DG\x01" + broken)).value(), unopenable);
    EXPECT_FALSE(open(base64_encode("E2DG\x02" + first + second)));
}

TEST(Channel, MentionsBecomePlainWords)
{
    std::string id = "0a9f3c52-7d1e-4b6a-9c0d-5e8f7a6b4c3d";
    // A mention directly after a stray "<" is still found, and what is no mention stays as typed,
    // such as the comparison, the name "ab" and the tag without an end.
    EXPECT_EQ(escape_group_text(" <@Kora_1>  1 < 2 <<@&" + id + ">\n<#" + id + "> <@ab> <#x"),
              "@Kora_1 1 < 2 <@role #channel <@ab> <#x");
}

TEST(Signals, ASignatureHoldsForOneCallKindAndDirection)
{
    auto from_ann = accepted_keys(ann);
    auto text = sign_call_signal(ann, accepted_keys(bob), "call-1", "offer", "sdp");
    // Runs one signal from ann past a reader and tells a dropped signal from one that passes
    // without a payload.
    auto open = [&](const OwnIdentity& reader, std::string call, std::string kind,
                    std::optional<std::string> payload) {
        auto signal = open_call_signal_payload({0, "ann", call, kind, payload}, &reader, &from_ann);
        return signal ? signal->payload.value_or("none") : "dropped";
    };
    EXPECT_EQ(open(bob, "call-1", "offer", text), "sdp");
    EXPECT_EQ(open(bob, "call-2", "offer", text), "dropped");
    EXPECT_EQ(open(bob, "call-1", "answer", text), "dropped");
    // The signal was signed for bob, so eve cannot take it as meant for her.
    EXPECT_EQ(open(eve, "call-1", "offer", text), "dropped");
    EXPECT_EQ(open(bob, "call-1", "offer", std::nullopt), "dropped");
    EXPECT_FALSE(open_voice_signal(&bob, &from_ann, "call-1", "offer", text));
    EXPECT_EQ(open(bob, "call-1", "offer", "unsigned"), "unsigned");
    // An unsigned offer passes while ann's pin is unverified and is dropped from here on. An
    // unsigned candidate still passes.
    from_ann.pin.verified = true;
    EXPECT_EQ(open(bob, "call-1", "offer", "unsigned"), "dropped");
    EXPECT_EQ(open(bob, "call-1", "candidate", "unsigned"), "unsigned");

    EXPECT_EQ(verify_remote_request(ann, remote_request_text(ann, "play")), "play");
    // Refused are another account's signature, ann's own signature on a call signal, and a request
    // that is not in the signed form.
    for (auto forged : {remote_request_text(eve, "play"), text, std::string("play")})
        EXPECT_FALSE(verify_remote_request(ann, forged));
}

const StreamKey file_key{Secret(Bytes(32, 'k')), "ppppppp"};

TEST(Files, AreSealedAsPythonsCryptographySealsThem)
{
    // The start of the SHA-256 of what it wrote.
    const std::pair<std::size_t, std::string_view> cases[] = {
        {0, "be28a8fb066de23030e11d38fd3a607b"},      {1, "505626db279a01b9e256376794c9ad09"},
        {65536, "44fca5e5f919978aa4bc7f9d7065bdd6"},  {65537, "a9444730726f7ef2ba649c196d18fe9c"},
        {131072, "ba05e46a7371312a21fdade101349c16"},
    };
    for (auto [size, digest] : cases) {
        Bytes data(size, '\0');
        // The period of 251 does not divide 65,536: the byte at that offset is 25 and not 0, so
        // blocks of that size differ and a mix-up would change the digest.
        for (std::size_t i = 0; i < size; ++i)
            data[i] = static_cast<char>(i % 251);
        auto sealed = seal_file_stream(file_key, data).value();
        // Half of the SHA-256, 16 bytes, makes the 32 digits in the table. Sealing must therefore
        // give the same bytes on each run for one key and input.
        EXPECT_EQ(hex_lower(sha256(sealed).substr(0, 16)), digest);
        EXPECT_EQ(sealed.size(), sealed_file_size(size));
        EXPECT_TRUE(open_file_stream(file_key, sealed) == data);
    }
}

TEST(Files, ChunksCannotBeMovedOrLeftOff)
{
    auto sealed = seal_file_stream(file_key, Bytes(3 * file_chunk_size, 'f')).value();
    auto chunk = [&](std::size_t index) {
        return sealed.substr(index * sealed_chunk_size, sealed_chunk_size);
    };
    // The last chunk left off, two swapped, a byte added, a cut shortly after the first chunk, and
    // nothing at all.
    for (auto broken : {chunk(0) + chunk(1), chunk(1) + chunk(0) + chunk(2), sealed + "x",
                        sealed.substr(0, sealed_chunk_size + 5), Bytes()})
        EXPECT_FALSE(open_file_stream(file_key, broken));
    // The same chunk opens at its own index as a middle one and is refused when it is claimed to
    // be the last, which is how a shortened file is noticed.
    EXPECT_TRUE(open_sealed_file_chunk(file_key, 1, false, chunk(1)) == Bytes(file_chunk_size, 'f'));
    EXPECT_FALSE(open_sealed_file_chunk(file_key, 1, true, chunk(1)));
}

TEST(Files, StrangersKeysNeverPushOutOneThatOpenedTheFile)
{
    // A capital is a verified key.
    auto record_after = [](std::string_view additions) {
        std::string stored;
        for (char key : additions) {
            auto before = from_json<FileEntry>(stored);
            // Capitals come before small letters in ASCII, so the comparison marks them as
            // verified. The key is stored in lower case, which makes "b" and "B" the same key.
            FileCandidate candidate{.key = Secret(ascii_lower({&key, 1})), .verified = key < 'a'};
            // An addition that returns nothing leaves the stored record as it was.
            if (auto after = add_sealed_file_entry(before ? std::optional(*std::move(before)) : std::nullopt,
                                                   std::move(candidate), 0))
                stored = to_json(*after);
        }
        std::string keys;
        for (const auto& one : box_record(from_json<FileEntry>(stored).value()))
            keys += one.verified ? to_upper(one.key.reveal()) : std::string(one.key.reveal());
        return keys;
    };
    // A repeated key is kept once, and one that becomes verified moves to the front. In "Abcdef"
    // the verified key stays and the oldest strangers b and c go. After four verified keys the
    // stranger e is not kept, while a fifth verified one pushes out the oldest, A.
    for (auto [additions, kept] :
         {std::pair("aa", "a"), {"abB", "Ba"}, {"Abcdef", "Adef"}, {"ABCDe", "DCBA"}, {"ABCDE", "EDCB"}})
        EXPECT_EQ(record_after(additions), kept) << additions;
}

TEST(Files, OnlyHarmlessKindsAreSent)
{
    // The type follows the name's ending, so a JPEG called PNG counts as PNG. Dots in a folder's
    // name do not count, as "a.txt/notes" shows. An empty "a.tar.gz" is refused for its kind, so
    // that check comes before the one for emptiness. A lone "M" is still text, but "MZ" is not.
    const std::tuple<std::string_view, std::string_view, std::string_view> cases[] = {
        {"C:\\a.b\\Photo.PNG", "\xff\xd8\xff\xe0 a JPEG", "image/png"},
        {"a.txt", "M", "text/plain"},
        {"a.png", "text", "That does not look"},
        {"a.txt", "", "That file is empty"},
        {"a.tar.gz", "", "That kind of file"},
        {"a.txt/notes", "text", "That kind of file"},
        {"a.txt", "MZ", "That kind of file"},
        {"a.zip", "\177ELF", "That kind of file"},
    };
    for (auto [name, content, expected] : cases) {
        auto type = check_attachment(name, content);
        EXPECT_THAT(type ? std::string(*type) : type.error().message(),
                    testing::StartsWith(std::string(expected)))
            << name;
    }
}

// Worth most under the address sanitizer.
TEST(Openers, NothingThatWasTamperedWithOpensAsSomethingElse)
{
    // The fixed seed makes each run damage the same places, so a failure can be repeated.
    std::mt19937 random(14);
    // Flips a bit, cuts the end off, or inserts or removes up to 70 bytes. The result differs from
    // the input each time, which the plain EXPECT_FALSE lines below rely on. The input must not be
    // empty.
    auto mutated = [&](Bytes bytes) {
        auto at = random() % bytes.size();
        switch (random() % 4) {
        case 0:
            bytes[at] ^= static_cast<char>(1 << random() % 8);
            break;
        case 1:
            bytes.resize(at);
            break;
        case 2:
            bytes.insert(at, 1 + random() % 70, static_cast<char>(random()));
            break;
        default:
            bytes.erase(at, 1 + random() % 70);
        }
        return bytes;
    };
    auto from_ann = accepted_keys(ann);
    ExpectedAuthor author{ann.user_id, {ann.keys.published.sign}};
    auto direct = for_bob(R"({"v":1,"t":"hi"})");
    auto item = decode_group_text(seal_group_text(ann, general, "msg", "hi").value()).value();
    auto document = base64_decode(seal_group_doc(ann, general, "page").value()).value();
    auto file = seal_file_stream(file_key, "file").value();
    auto backup = seal_identity_backup(ann.keys, ann.user_id).value();
    auto request = remote_request_text(ann, "play");
    Secret newcomer(Bytes(32, 'n')), holder(Bytes(32, 'h'));
    // The meeting holds both sides' public keys. Sealing uses the holder's secret, and opening in
    // the loop uses the newcomer's.
    Meeting meeting{Bytes(16, 'i'), crypto::x25519_public(newcomer), crypto::x25519_public(holder)};
    auto handoff = base64_decode(seal_handoff(meeting, holder, ann).value()).value();

    for (int round = 0; round < 1500; ++round) {
        EXPECT_FALSE(open_direct_text(&bob, false, &from_ann, encode_direct_text(mutated(direct))));
        // Damage confined to the old signature is undone by signing anew, so "hi" is allowed here.
        // What must not come out is a different text or another reason. Results under 64 bytes
        // have no signature to replace.
        if (auto lie = mutated(direct); lie.size() >= 64) {
            auto opened = open_direct_text(&bob, false, &from_ann, encode_direct_text(signed_anew(lie)));
            EXPECT_THAT(outcome(opened), testing::AnyOf("hi", "unreadable"));
        }
        EXPECT_FALSE(open_group_blob(channel_keys, &author, "msg", "general", mutated(item)));
        // A document's signatures are not looked at.
        if (auto opened = open_group_doc(channel_keys, "general", base64_encode(mutated(document)))) {
            // Damage to a part's signature leaves the page readable, and other damage gives a
            // failure, which value_or turns into "page". So the line fails only if some other text
            // comes out.
            EXPECT_EQ(opened->value_or("page"), "page");
        }
        EXPECT_FALSE(open_file_stream(file_key, mutated(file)));
        EXPECT_FALSE(restore_identity_backup(ann.user_id, recovery_key_text(ann.keys), mutated(backup)));
        // Some changes to the JSON, such as added blanks between its fields, may leave its meaning
        // alone. A refusal and the unchanged request are both accepted, a different request is
        // not.
        EXPECT_EQ(verify_remote_request(ann, mutated(request)).value_or("play"), "play");
        EXPECT_FALSE(open_handoff(meeting, newcomer, base64_encode(mutated(handoff))));
    }
}

}
}
