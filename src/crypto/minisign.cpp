/*
 * Reads minisign public keys and checks minisign signatures over bytes or files. own_signature
 * parses a signature text, matches it to this key and verifies its trusted comment; the public
 * methods go through it first. signed_bytes and signed_file then verify the content itself, while
 * signing_time only reads the comment.
 */
#include "crypto/minisign.h"

#include <charconv>
#include <fstream>

#include "base/text.h"
#include "crypto/crypto.h"

namespace pexlo::crypto {

namespace {

// Keys and signatures begin alike: two letters for the algorithm, then the key's id.
constexpr std::size_t letters = 2, id_size = 8, head = letters + id_size;

// Cuts each line at a carriage return, so text with Windows line ends reads the same. The trusted
// comment is signed without it.
std::vector<std::string_view> lines_of(std::string_view text)
{
    auto lines = split(text, '\n');
    for (auto& line : lines)
        line = line.substr(0, line.find('\r'));
    return lines;
}

// A wrong size counts as unreadable, so callers may cut the result at fixed places.
std::optional<Bytes> decoded(std::string_view line, std::size_t size)
{
    auto bytes = base64_decode(line);
    return bytes && bytes->size() == size ? bytes : std::nullopt;
}

}

std::optional<MinisignKey> MinisignKey::read(std::string_view text)
{
    auto lines = lines_of(trim(text));
    // A key file has a comment line first and the key on the second; a single line is taken as the
    // bare key. Either way it must decode to 42 bytes: 2 letters, 8 of id, 32 of key.
    auto bytes = lines.empty() ? std::nullopt : decoded(lines[lines.size() > 1 ? 1 : 0], head + key_size);
    if (!bytes || !bytes->starts_with("Ed"))
        return std::nullopt;
    MinisignKey key;
    key.id_ = bytes->substr(letters, id_size);
    key.key_ = bytes->substr(head);
    return key;
}

bool MinisignKey::signed_bytes(std::string_view text, std::string_view content) const
{
    auto signature = own_signature(text);
    if (!signature)
        return false;
    if (signature->of_digest)
        return verify(key_, Hash(Hash::Kind::Blake2b512).add(content).digest(), signature->bytes);
    return verify(key_, content, signature->bytes);
}

bool MinisignKey::signed_file(std::string_view text, const Path& file) const
{
    auto signature = own_signature(text);
    if (!signature)
        return false;
    // A signature made over the content itself needs all of it in memory; one over a digest lets
    // the file pass through in pieces.
    if (!signature->of_digest) {
        auto content = read_file(file);
        return content && verify(key_, *content, signature->bytes);
    }
    Hash hash(Hash::Kind::Blake2b512);
    std::ifstream in(file, std::ios::binary);
    Bytes piece(256 * 1024, '\0');
    // The last read is usually short and sets the failure flag, so the count decides: 300 KiB come
    // as 256, then 44, then 0.
    while (in.read(piece.data(), std::ssize(piece)).gcount() > 0)
        hash.add({piece.data(), static_cast<std::size_t>(in.gcount())});
    // A file that could not be opened, or broke off with an error, also ends the loop; only a true
    // end of file may go on to the check.
    return in.eof() && !in.bad() && verify(key_, hash.digest(), signature->bytes);
}

std::optional<std::int64_t> MinisignKey::signing_time(std::string_view text) const
{
    auto signature = own_signature(text);
    if (!signature)
        return std::nullopt;
    // Stays 0 when the comment has no readable timestamp. The fields are parted by tabs:
    // "timestamp:1700000000", a tab and "file:a.zip" give 1700000000.
    std::int64_t time = 0;
    for (auto fact : split(signature->comment, '\t'))
        if (constexpr std::string_view name = "timestamp:"; fact.starts_with(name))
            std::from_chars(fact.data() + name.size(), fact.data() + fact.size(), time);
    return time;
}

// Expects four lines: an untrusted comment, the signature, the trusted comment and a second
// signature. Success proves the comment but says nothing yet about the content.
std::optional<MinisignKey::Signature> MinisignKey::own_signature(std::string_view text) const
{
    constexpr std::string_view trusted = "trusted comment: ";
    auto lines = lines_of(text);
    if (lines.size() < 4 || !lines[0].starts_with("untrusted comment: ") || !lines[2].starts_with(trusted))
        return std::nullopt;
    auto first = decoded(lines[1], head + signature_size), second = decoded(lines[3], signature_size);
    // A signature by another key is turned away by its id, before any verification.
    if (!first || !second || first->substr(letters, id_size) != id_)
        return std::nullopt;
    // The letters' case tells the kinds apart: "ED" signs a BLAKE2b digest, "Ed" the content
    // itself, and anything else is refused below.
    Signature signature{.of_digest = first->starts_with("ED"),
                        .bytes = first->substr(head),
                        .comment = std::string(lines[2].substr(trusted.size()))};
    if (!signature.of_digest && !first->starts_with("Ed"))
        return std::nullopt;
    // The second signature covers the 64 bytes of the first followed by the comment, so a comment
    // cannot be moved to another signature.
    if (!verify(key_, signature.bytes + signature.comment, *second))
        return std::nullopt;
    return signature;
}

}
