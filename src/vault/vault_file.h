// The vault's file, as docs/vault.md lays it out. Nothing here keeps any state.
#pragma once

#include <cstdint>
#include <optional>

#include "base/files.h"
#include "records/vault.h"

namespace pexlo {

inline constexpr std::size_t largest_vault_file = 32 << 20;

// What it takes to try one master password.
struct KdfCosts {
    std::uint32_t memory_kib = 65'536, passes = 3, lanes = 1;
    bool operator==(const KdfCosts&) const = default;
};

// What a file tells of how its key is made.
struct KeyRecipe {
    KdfCosts costs;
    Bytes salt;
    bool operator==(const KeyRecipe&) const = default;
};

struct VaultKey {
    KeyRecipe recipe;
    Secret bytes;
};

// With a new salt.
Result<VaultKey> new_vault_key(const Secret& password, KdfCosts costs);
Result<VaultKey> derive_vault_key(const Secret& password, KeyRecipe recipe);
Result<KeyRecipe> read_key_recipe(std::string_view file);

Result<Bytes> seal_vault_file(const VaultData& content, const VaultKey& key);
// None for a wrong key, which a changed file looks like too.
Result<std::optional<VaultData>> open_vault_file(std::string_view file, const VaultKey& key);

// Fails where nobody can tell: its disk may be away, or a folder on the way to it not be the user's.
Result<bool> has_vault_file(const Path& path);
Result<Bytes> read_vault_file(const Path& path);
// No two versions of a vault begin alike.
Bytes vault_version(std::string_view file);
// The version before it stays beside it as NAME.bak. Where that is not the one that the caller knows, it
// holds what nobody here has read: it stays as NAME.kept too, then NAME.kept2 and so on, which Pexlo never
// touches.
Result<> write_vault_file(const Path& path, std::string_view file, const Bytes& known_version);
// Whatever earlier writes have left beside the file.
void delete_older_versions(const Path& path);

}
