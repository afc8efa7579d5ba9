#include "vault/vault_file.h"

#include "base/random.h"
#include "crypto/crypto.h"

namespace pexlo {

namespace {

constexpr std::string_view magic_and_version = "PXVT\x01";
constexpr std::size_t costs_at = 5, salt_at = 17, nonce_at = 33, ciphertext_at = 57;

constexpr auto unreadable = "The vault file is not one this program can read.";

std::uint32_t little_endian(std::string_view bytes)
{
    std::uint32_t number = 0;
    for (std::size_t i = 0; i < 4; ++i)
        number |= std::uint32_t{static_cast<unsigned char>(bytes[i])} << 8 * i;
    return number;
}

// All that stands before the nonce.
Bytes header_of(const KeyRecipe& recipe)
{
    Bytes header(magic_and_version);
    for (auto cost : {recipe.costs.memory_kib, recipe.costs.passes, recipe.costs.lanes})
        for (int shift = 0; shift < 32; shift += 8)
            header += static_cast<char>(cost >> shift);
    return header + recipe.salt;
}

bool are_bearable(const KdfCosts& costs)
{
    return costs.lanes >= 1 && costs.lanes <= 16 && costs.passes >= 1 && costs.passes <= 64 &&
           costs.memory_kib >= 8 * costs.lanes && costs.memory_kib <= 1 << 20;
}

Path beside(Path path, std::string_view ending)
{
    return path += ending;
}

}

Result<VaultKey> new_vault_key(const Secret& password, KdfCosts costs)
{
    auto salt = TRY(random_bytes(nonce_at - salt_at));
    return derive_vault_key(password, {costs, std::move(salt)});
}

Result<VaultKey> derive_vault_key(const Secret& password, KeyRecipe recipe)
{
    const auto& costs = recipe.costs;
    if (!are_bearable(costs))
        return said(unreadable);
    auto key = crypto::argon2id(password, recipe.salt, costs.memory_kib, costs.passes, costs.lanes);
    if (!key)
        return said("The vault could not be unlocked.");
    return VaultKey{std::move(recipe), *std::move(key)};
}

Result<KeyRecipe> read_key_recipe(std::string_view file)
{
    if (file.size() < ciphertext_at + crypto::tag_size || !file.starts_with(magic_and_version))
        return said("This is not a Pexlo vault file.");
    auto cost = [&](std::size_t index) { return little_endian(file.substr(costs_at + 4 * index)); };
    return KeyRecipe{{cost(0), cost(1), cost(2)}, Bytes(file.substr(salt_at, nonce_at - salt_at))};
}

Result<Bytes> seal_vault_file(const VaultData& content, const VaultKey& key)
{
    auto header = header_of(key.recipe);
    auto nonce = TRY(random_bytes(crypto::long_nonce_size));
    auto file = header + nonce;
    auto plain = to_json(content);
    auto encrypted = crypto::encrypt_onto(file, key.bytes, nonce, header, plain);
    wipe(plain);
    if (!encrypted)
        return said("The vault could not be encrypted.");
    return file;
}

Result<std::optional<VaultData>> open_vault_file(std::string_view file, const VaultKey& key)
{
    TRY(read_key_recipe(file));
    auto plain = crypto::decrypt_secret(key.bytes, file.substr(nonce_at, crypto::long_nonce_size),
                                        file.substr(0, nonce_at), file.substr(ciphertext_at));
    if (!plain)
        return std::nullopt;
    auto content = from_json<VaultData>(plain->reveal());
    if (!content)
        return said("The vault file is damaged.");
    return *std::move(content);
}

Result<Bytes> read_vault_file(const Path& path)
{
    std::error_code failed;
    if (auto size = std::filesystem::file_size(path, failed); !failed && size > largest_vault_file)
        return said(unreadable);
    auto file = read_file(path, largest_vault_file);
    if (!file)
        return said("There is no vault yet.");
    return *std::move(file);
}

Result<> write_vault_file(const Path& path, std::string_view file)
{
    namespace fs = std::filesystem;
    // A second name for the old file costs neither time nor room. It becomes the copy only once the new file
    // stands, so a failed write leaves both versions as they were.
    auto previous = beside(path, ".bak.tmp");
    std::error_code failed, ignored;
    fs::remove(previous, ignored);
    fs::create_hard_link(path, previous, failed);
    if (failed)
        fs::copy_file(path, previous, failed);
    fs::permissions(previous, fs::perms::owner_read | fs::perms::owner_write, ignored);

    auto written = replace_file(path, file);
    if (written && !failed)
        fs::rename(previous, beside(path, ".bak"), ignored);
    fs::remove(previous, ignored);
    return written;
}

void delete_older_versions(const Path& path)
{
    std::error_code ignored;
    for (auto ending : {".bak", ".bak.tmp", ".tmp"})
        std::filesystem::remove(beside(path, ending), ignored);
}

}
