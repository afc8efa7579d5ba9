/*
 * Decides whether a release may be installed by following a chain of signatures: the shop's key
 * vouches for the studio's certificate, the key in that for the release document, and the document
 * names the key and the digest of the manifest. check_release comes first, and the document it
 * returns is what check_build relies on. Each text is parsed only after its signature held.
 * check_manifest needs no signature and also serves the ledger for manifests read from the disk.
 */
#include "shop/release.h"

#include <algorithm>
#include <set>

#include "base/characters.h"
#include "base/text.h"
#include "base/time.h"
#include "crypto/crypto.h"

namespace pexlo {

namespace {

constexpr std::uint32_t largest_piece = 16 << 20, largest_stored_piece = 17 << 20;

std::unexpected<Error> not_signed()
{
    return said("This game's signature is not right, so Pexlo did not install it.");
}

std::unexpected<Error> malformed()
{
    return said("The description of this game is damaged, so Pexlo did not install it.");
}

std::unexpected<Error> for_another_game()
{
    return said("The service sent another game than the one asked for, so Pexlo did not install it.");
}

// The bytes of a text in base64, if the key signed them.
Result<Bytes> signed_bytes(std::string_view text, std::string_view signature, std::string_view key)
{
    auto bytes = base64_decode(text);
    // The signature is over the decoded bytes, and just these are returned, so callers parse
    // exactly what was signed.
    if (!bytes || !crypto::verify(key, *bytes, base64_decode(signature).value_or("")))
        return not_signed();
    return *std::move(bytes);
}

template <class Document>
Result<Document> read_document(std::string_view bytes)
{
    auto document = from_json<Document>(bytes);
    if (!document)
        return malformed();
    if (document->format != 1)
        return said("This game needs a newer Pexlo.");
    return *std::move(document);
}

Result<> check_expiry(std::string_view expires, std::int64_t now)
{
    auto end = parse_rfc3339_secs(expires);
    if (!end)
        return malformed();
    // The moment of expiry itself is already too late: with an end of 1000, a clock at 999 passes
    // and one at 1000 does not.
    if (*end <= now)
        return said("This game's signature has expired, or this PC's clock is wrong.");
    return {};
}

bool is_digest(std::string_view text)
{
    // Capitals are refused because digests are compared as text with the output of hex_lower.
    return text.size() == 64 && text.find_first_not_of("0123456789abcdef") == text.npos;
}

bool is_inner_path(std::string_view path)
{
    if (path.empty())
        return false;
    // A backslash or a colon would be a separator or a drive on Windows, even though it is a plain
    // character elsewhere.
    for (std::size_t position = 0; position < path.size();)
        if (auto c = next_char(path, position); is_control(c) || c == '\\' || c == ':')
            return false;
    // Empty parts rule out "/a", "a//b" and "a/", while "data/a.pak" passes.
    return std::ranges::none_of(split(path, '/'),
                                [](auto part) { return part.empty() || part == "." || part == ".."; });
}

Result<> check_paths(const BuildManifest& manifest)
{
    const auto& workdir = manifest.launch.workdir;
    if (!std::ranges::all_of(manifest.files, is_inner_path, &BuildFile::path) ||
        (!workdir.empty() && !is_inner_path(workdir)))
        return said("This game names a place outside its folder, so Pexlo did not install it.");

    // Compared in lower case, since "Data/a" and "data/a" are one file on a disk that ignores
    // case.
    std::set<std::string> paths;
    for (const auto& file : manifest.files)
        if (!paths.insert(to_lower(file.path)).second)
            return malformed();
    // No file may also serve as a folder: "data" beside "data/a.pak" could not both be written.
    for (const auto& path : paths)
        for (auto slash = path.find('/'); slash != path.npos; slash = path.find('/', slash + 1))
            if (paths.contains(path.substr(0, slash)))
                return malformed();
    // The program to start must be one of the listed files, in the same spelling and case.
    if (std::ranges::count(manifest.files, manifest.launch.exe, &BuildFile::path) == 0)
        return malformed();
    return {};
}

}

Result<ReleaseDocument> check_release(const SignedRelease& release, std::string_view shop_key,
                                      std::string_view app, std::uint64_t floor, std::int64_t now)
{
    auto certificate_text = TRY(signed_bytes(release.cert, release.certSignature, shop_key));
    auto certificate = TRY(read_document<StudioCertificate>(certificate_text));
    TRY(check_expiry(certificate.expires, now));

    auto text =
        TRY(signed_bytes(release.doc, release.signature, base64_decode(certificate.key).value_or("")));
    auto document = TRY(read_document<ReleaseDocument>(text));
    TRY(check_expiry(document.expires, now));
    if (document.app != app)
        return for_another_game();
    // The same number passes again, so that a game can be repaired: with a floor of 7, release 6
    // is refused and 7 accepted.
    if (document.seq < floor)
        return said("The service sent an older release than this PC has seen, so Pexlo did not install it.");
    return document;
}

Result<CheckedBuild> check_build(const SignedRelease& release, const ReleaseDocument& document)
{
    if (!document.build)
        return said("This game has no version to install right now.");
    const auto& live = *document.build;
    if (std::ranges::count(document.revoked, live.manifestSha256) > 0)
        return said("The studio or Pexlo withdrew this version of the game, so Pexlo did not install it.");

    auto text = TRY(signed_bytes(release.manifest.value_or(""), release.manifestSignature.value_or(""),
                                 base64_decode(live.studioKey).value_or("")));
    // The key may have signed other manifests too. The digest ties this one to the version that
    // the document names.
    if (hex_lower(sha256(text)) != live.manifestSha256)
        return not_signed();
    auto manifest = TRY(read_document<BuildManifest>(text));
    if (manifest.app != document.app)
        return for_another_game();
    if (manifest.platform != "windows" && manifest.platform != "linux")
        return said("This game is not made for this PC.");
    TRY(check_manifest(manifest));
    // The text is handed on as it was signed, beside the parsed manifest.
    return CheckedBuild{live, std::move(manifest), std::move(text)};
}

Result<> check_manifest(const BuildManifest& manifest)
{
    TRY(check_paths(manifest));
    std::map<std::string_view, const BuildChunk*> pieces;
    for (const auto& file : manifest.files) {
        std::uint64_t size = 0;
        for (const auto& chunk : file.chunks) {
            // A piece may occur more than once, but its id must then stand for the same sizes each
            // time; try_emplace keeps the first for comparison.
            const auto* first = pieces.try_emplace(chunk.id, &chunk).first->second;
            if (!is_digest(chunk.id) || chunk.size > largest_piece || chunk.stored > largest_stored_piece ||
                chunk != *first)
                return malformed();
            // The limit was checked just before, so each chunk adds 16 MiB at most. A file of 20
            // MiB may consist of 16 and 4, and an empty file needs no chunk.
            size += chunk.size;
        }
        if (!is_digest(file.sha256) || size != file.size)
            return malformed();
    }
    return {};
}

}
