/*
 * Seals the vault's file with a new stream key, and that key in a message from the account to
 * itself, so that its own keys open the copy.
 */
#include "vault/phone_copy.h"

namespace pexlo {

namespace {

void append_big_endian(Bytes& bytes, std::unsigned_integral auto number)
{
    // Highest byte first: 258 in 32 bits gives 0, 0, 1, 2.
    for (int shift = 8 * (sizeof number - 1); shift >= 0; shift -= 8)
        bytes += static_cast<char>(number >> shift);
}

}

Result<Bytes> seal_vault_phone_copy(const OwnIdentity& account, std::string_view file,
                                    std::uint64_t unix_millis)
{
    auto stream = TRY(new_stream_key());
    Bytes block = "pexlo-vault-copy-v1";
    append_big_endian(block, unix_millis);
    block.append(stream.key.reveal()).append(stream.prefix);
    Secret key_block(std::move(block));
    auto key_message =
        TRY(seal_direct_message(account, account.user_id, account.keys.published.enc, key_block.reveal()));

    Bytes copy = "PVC1";
    // The length shows a reader where the key message ends and the sealed file begins.
    append_big_endian(copy, static_cast<std::uint32_t>(key_message.size()));
    copy += key_message;
    copy += TRY(seal_file_stream(stream, file));
    return copy;
}

}
