/*
 * Measures unlocking, saving and importing, each beside a simpler piece of work that serves as its
 * yardstick. The vaults are real files in temporary folders, made and filled by Scratch before the
 * measuring. Comparing within one run makes the result depend less on the speed of the machine.
 */
#include <benchmark/benchmark.h>
#include <fmt/format.h>
#include <sodium.h>

#include "base/yardstick.h"
#include "crypto/crypto.h"
#include "vault/vault.h"

namespace pexlo {

namespace {

const Secret password = Secret::copy_of("correct horse");

std::vector<EntryInput> logins(int count)
{
    std::vector<EntryInput> inputs;
    for (int i = 0; i < count; ++i)
        inputs.push_back({.title = fmt::format("Login {}", i),
                          .username = fmt::format("mira{}@mail.example", i),
                          .password = Secret(fmt::format("password number {}", i)),
                          .url = fmt::format("https://site{}.example/login", i)});
    return inputs;
}

// Starts with an unlocked vault of the given size. The low default costs keep the set-up short;
// unlock, which measures the derivation, passes its own.
struct Scratch {
    explicit Scratch(int count, KdfCosts costs = {8, 1, 1})
        : vault(folder / "vault.pxvt", std::make_shared<SystemClock>(), costs)
    {
        vault.create(password).value();
        vault.import(logins(count)).value();
    }

    // Declared before the vault, which takes its path from it and is destroyed first.
    TemporaryFolder folder;
    Vault vault;
};

void unlock(benchmark::State& state)
{
    KdfCosts costs;
    Scratch scratch(200, costs);
    // The vault is already open, but unlock derives the key and reads the file regardless, so
    // nothing has to be locked between rounds.
    measure_beside(
        state, [&] { scratch.vault.unlock(password).value(); }, 1.3, "the bare derivation",
        [&] {
            // Argon2id with the same passes and memory as the vault's key; libsodium wants the
            // memory in bytes, hence the factor of 1024.
            unsigned char key[32], salt[16] = {};
            if (crypto_pwhash(key, sizeof key, "correct horse", 13, salt, costs.passes,
                              costs.memory_kib * std::size_t{1024}, crypto_pwhash_ALG_ARGON2ID13) != 0)
                state.SkipWithError("no key");
        });
}
BENCHMARK(unlock)->Name("vault: unlocking, with 200 logins")->Unit(benchmark::kMillisecond)->Iterations(8);

void save(benchmark::State& state)
{
    Scratch scratch(5000);
    // Opens the file by hand, so that the yardstick encodes the same 5,000 logins that the save
    // has to write.
    auto file = read_vault_file(scratch.vault.file()).value();
    auto key = derive_vault_key(password, read_key_recipe(file).value()).value();
    auto content = open_vault_file(file, key).value().value();
    measure_beside(
        state,
        [&] { scratch.vault.save_entry({.id = content.entries.back().id, .title = "Edited"}).value(); }, 1.5,
        "encoding, encrypting and writing",
        [&] {
            // The work a save cannot avoid, written to a file of its own in the same folder so
            // that the vault's stays untouched.
            Bytes sealed;
            crypto::encrypt_onto(sealed, key.bytes, std::string(24, 'n'), "", to_json(content)).value();
            replace_file(scratch.folder / "bare", sealed).value();
        });
}
BENCHMARK(save)->Name("vault: one save among 5,000 logins")->Unit(benchmark::kMillisecond)->Iterations(30);

void import(benchmark::State& state)
{
    Scratch full(5000);
    auto id = full.vault.glance().value().back().id;
    std::optional<Scratch> empty;
    std::vector<EntryInput> inputs;
    // An import uses up its inputs and fills the vault, so both are made anew; emplace also
    // destroys the former vault and its folder.
    auto begin_anew = [&] {
        empty.emplace(0);
        inputs = logins(5000);
    };
    // The yardstick saves into the vault that already has 5,000 logins, so both sides end with a
    // file of similar size.
    measure_beside(
        state, [&] { empty->vault.import(std::move(inputs)).value(); }, 5, "one save",
        [&] { full.vault.save_entry({.id = id, .title = "Edited"}).value(); }, {.prepare = begin_anew});
}
BENCHMARK(import)->Name("vault: importing 5,000 logins")->Unit(benchmark::kMillisecond)->Iterations(10);

}

}
