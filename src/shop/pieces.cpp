/*
 * Derives two keys from the one that the service sends, one for naming pieces and one for opening
 * them, and turns a sealed piece back into checked content.
 */
#include "shop/pieces.h"

#include <zstd.h>

#include "base/text.h"
#include "crypto/crypto.h"

namespace pexlo {

Result<PieceOpener> PieceOpener::with(const PieceKey& key)
{
    // A key that is not base64 becomes empty and fails the test of its length.
    Secret secret(base64_decode(key.key.reveal()).value_or(""));
    if (secret.size() != crypto::key_size)
        return said("The service sent a key that cannot open this game.");
    PieceOpener opener;
    opener.naming_ = crypto::hkdf("", secret.reveal(), "pexlo-store-name-v1");
    opener.sealing_ = crypto::hkdf("", secret.reveal(), "pexlo-store-seal-v1");
    return opener;
}

std::string PieceOpener::id_of(std::string_view content) const
{
    return hex_lower(crypto::hmac_sha256(naming_.reveal(), content));
}

std::optional<Bytes> PieceOpener::open(const BuildChunk& chunk, std::string_view piece) const
{
    auto frame = crypto::open(sealing_, hex_decode(chunk.id).value_or(""), piece);
    // The frame must fill the piece exactly, so nothing may follow it. Errors of zstd come back as
    // huge sizes and fail both comparisons as well.
    if (!frame || ZSTD_findFrameCompressedSize(frame->data(), frame->size()) != frame->size())
        return std::nullopt;
    Bytes content(chunk.size, '\0');
    if (ZSTD_decompress(content.data(), content.size(), frame->data(), frame->size()) != content.size() ||
        id_of(content) != chunk.id)
        return std::nullopt;
    return content;
}

}
