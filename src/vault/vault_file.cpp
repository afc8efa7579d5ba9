/*
 * Turns a vault's content into an encrypted file and back, and replaces that file on the disk
 * while keeping what stood there before. The recipe at the head of a file says how its key is made
 * from a password, and sealing writes it back and binds it to the ciphertext. Writing first sets
 * aside a version that the caller does not know, then lets the previous one become .bak. Failures
 * come back as sentences for the person.
 */
#include "vault/vault_file.h"

#include <fstream>

#include <fmt/format.h>

#include "base/random.h"
#include "crypto/crypto.h"

namespace pexlo {

namespace fs = std::filesystem;

namespace {

constexpr std::string_view magic_and_version = "PXVT\x01";
// Five bytes of magic, three costs of 4 bytes up to 17, a salt of 16 up to 33, a nonce of 24 up to
// 57. Other offsets would leave existing files unreadable.
constexpr std::size_t costs_at = 5, salt_at = 17, nonce_at = 33, ciphertext_at = 57;

constexpr auto unreadable = "The vault file is not one this program can read.";
constexpr auto out_of_reach =
    "Pexlo cannot get at the vault. Check that its folder is there and belongs to you.";

std::uint32_t little_endian(std::string_view bytes)
{
    std::uint32_t number = 0;
    // Without the unsigned char, a byte from 0x80 up could count as negative and set all higher
    // bits. The bytes 00 00 01 00 give 65,536.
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

// Bounds what a file can ask of the machine: at most 1 GiB, 64 passes and 16 lanes. Argon2 needs 8
// KiB for each lane. Lanes come first, so 8 * lanes cannot overflow.
bool are_bearable(const KdfCosts& costs)
{
    return costs.lanes >= 1 && costs.lanes <= 16 && costs.passes >= 1 && costs.passes <= 64 &&
           costs.memory_kib >= 8 * costs.lanes && costs.memory_kib <= 1 << 20;
}

Path beside(Path path, std::string_view ending)
{
    return path += ending;
}

// It costs neither time nor room, where the disk knows second names.
std::error_code give_second_name(const Path& file, const Path& name)
{
    std::error_code failed, ignored;
    // A taken name must come back as file_exists, by which keep_what_is_not goes on to the next
    // number. copy_file overwrites nothing either.
    fs::create_hard_link(file, name, failed);
    if (failed && failed != std::errc::file_exists)
        fs::copy_file(file, name, failed);
    if (!failed)
        fs::permissions(name, fs::perms::owner_read | fs::perms::owner_write, ignored);
    return failed;
}

// As where a folder on the way is a link to a disk that is away.
bool leads_nowhere(Path path)
{
    // Climbs until something exists. exists follows a link and symlink_status does not, so a link
    // without its target shows here.
    std::error_code ignored;
    for (; path.has_relative_path() && !fs::exists(path, ignored); path = path.parent_path())
        if (fs::is_symlink(fs::symlink_status(path, ignored)))
            return true;
    return false;
}

Result<> keep_what_is_not(const Bytes& known_version, const Path& path)
{
    // A vault that vanished has left its older version, which the next write but one would replace.
    auto latest = TRY(has_vault_file(path)) ? path : beside(path, ".bak");
    // These 57 bytes end with the nonce, which is drawn anew at each sealing, so versions can be
    // told apart by them.
    Bytes start(ciphertext_at, '\0');
    std::ifstream(latest, std::ios::binary).read(start.data(), ciphertext_at);
    if (!TRY(has_vault_file(latest)) || start == known_version)
        return {};
    for (int number = 1;; ++number) {
        auto kept = beside(path, number == 1 ? ".kept" : fmt::format(".kept{}", number));
        std::error_code ignored;
        if (fs::equivalent(latest, kept, ignored)) // by a write that failed afterwards
            return {};
        auto failed = give_second_name(latest, kept);
        if (!failed)
            return {};
        // Any other failure ends the write here, before the unknown version could be replaced.
        if (failed != std::errc::file_exists)
            return said("Another program has changed the vault, and Pexlo could not keep that version. Check "
                        "that the disk is not full or protected.");
    }
}

}

Result<VaultKey> new_vault_key(const Secret& password, KdfCosts costs)
{
    auto salt = TRY(random_bytes(nonce_at - salt_at));
    return derive_vault_key(password, {costs, std::move(salt)});
}

Result<VaultKey> derive_vault_key(const Secret& password, KeyRecipe recipe)
{
    // This refers into recipe, so its last use must come before recipe is moved away.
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
    // This length keeps each substr here and in open_vault_file within the file. derive_vault_key
    // checks the costs later.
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
    // Wiped before the result is looked at, so the readable JSON goes after a failure too.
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

Result<bool> has_vault_file(const Path& path)
{
    std::error_code unknown;
    bool there = fs::exists(path, unknown);
    if (unknown || (!there && leads_nowhere(path)))
        return said(out_of_reach);
    return there;
}

Result<Bytes> read_vault_file(const Path& path)
{
    std::error_code failed;
    if (auto size = std::filesystem::file_size(path, failed); !failed && size > largest_vault_file)
        return said(unreadable);
    auto file = read_file(path, largest_vault_file);
    if (!file)
        return said(TRY(has_vault_file(path)) ? out_of_reach : "There is no vault yet.");
    return *std::move(file);
}

Bytes vault_version(std::string_view file)
{
    return Bytes(file.substr(0, ciphertext_at));
}

Result<> write_vault_file(const Path& path, std::string_view file, const Bytes& known_version)
{
    TRY(keep_what_is_not(known_version, path));
    // The old file becomes the copy only once the new one stands, so a failed write leaves both versions as
    // they were.
    auto previous = beside(path, ".bak.tmp");
    std::error_code ignored;
    // A .bak.tmp from a write that broke off would make give_second_name fail, and the old version
    // would not become .bak.
    fs::remove(previous, ignored);
    auto failed = give_second_name(path, previous);

    // A hard link keeps the old content only if this puts a new file under the name and does not
    // write into the old one. A first write has nothing to link, so an existing .bak stays.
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
        fs::remove(beside(path, ending), ignored);
}

}
