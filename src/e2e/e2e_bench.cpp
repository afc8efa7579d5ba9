// Each beside the bare calls of libsodium that it cannot do without, in processor time.
#include <benchmark/benchmark.h>
#include <malloc.h>
#include <sodium.h>

#include <fmt/format.h>

#include "base/yardstick.h"
#include "e2e/fake/fake_keys.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"

namespace pexlo {
namespace {

// The bare loops divide this by file_chunk_size and drop any remainder, so it has to stay a
// multiple of the chunk size, or they would do less work than the functions they stand beside.
constexpr std::size_t file_size = 100 << 20;
constexpr auto bare_calls = "the bare calls";

// libsodium takes unsigned char pointers. The result points into the caller's bytes, carries no
// length and is used here for inputs, so nothing may be written through it.
unsigned char* raw(std::string_view bytes)
{
    return reinterpret_cast<unsigned char*>(const_cast<char*>(bytes.data()));
}

// While the file is there in both forms.
std::string memory_note()
{
    // glibc maps a block of this size on its own and counts it in hblkhd, while smaller ones are
    // in uordblks, so it takes both. With 210 MiB in use the note says 2.10.
    auto heap = mallinfo2();
    return fmt::format("; {:.2f} times the file in memory of 2.2",
                       static_cast<double>(heap.hblkhd + heap.uordblks) / file_size);
}

// Into fresh memory, as any result has to go; the chunks share a nonce, which costs the same.
void e2e_seal_100_mib(benchmark::State& state)
{
    auto key = new_stream_key().value();
    Bytes data(file_size, 'f'), nonce(12, 'n');
    // The comma keeps the sealed result, a temporary, alive until the whole expression ends, so
    // memory_note counts it together with data. In a statement of its own it would be freed first.
    auto note = (seal_file_stream(key, data), memory_note());
    auto bare = [&] {
        // malloc leaves the memory unfilled, where a Bytes of this size would first be written
        // through once and add that time to the bare side.
        std::unique_ptr<unsigned char, decltype(&free)> out(
            static_cast<unsigned char*>(malloc(sealed_file_size(file_size))), free);
        // Encryption puts a 16-byte tag behind what it writes, so the output moves on by
        // sealed_chunk_size and the input by file_chunk_size.
        for (std::size_t chunk = 0; chunk < file_size / file_chunk_size; ++chunk)
            crypto_aead_chacha20poly1305_ietf_encrypt(out.get() + chunk * sealed_chunk_size, nullptr,
                                                      raw(data) + chunk * file_chunk_size, file_chunk_size,
                                                      nullptr, 0, nullptr, raw(nonce), raw(key.key.reveal()));
    };
    measure_beside(state, [&] { benchmark::DoNotOptimize(seal_file_stream(key, data)); }, 1.25, bare_calls,
                   bare, {.note = note});
}
BENCHMARK(e2e_seal_100_mib)->Unit(benchmark::kMillisecond)->Iterations(5);

void e2e_open_100_mib(benchmark::State& state)
{
    auto key = new_stream_key().value();
    // The plain text is a temporary and gone after this line. Kept in a variable, it would count
    // in the memory note as a third copy.
    auto sealed = seal_file_stream(key, Bytes(file_size, 'f')).value();
    auto note = (open_file_stream(key, sealed), memory_note());
    auto bare = [&] {
        std::unique_ptr<unsigned char, decltype(&free)> out(static_cast<unsigned char*>(malloc(file_size)),
                                                            free);
        for (std::size_t chunk = 0, count = file_size / file_chunk_size; chunk < count; ++chunk) {
            // Here the nonce has to be the real one, or the tag does not match. Behind the prefix
            // come the chunk's number, high byte first, and a 1 for the last chunk: number 258
            // gives 0, 0, 1, 2, 0. Two bytes of number are enough up to 65535.
            auto nonce = key.prefix + Bytes{0, 0, static_cast<char>(chunk >> 8), static_cast<char>(chunk),
                                            chunk + 1 == count};
            if (crypto_aead_chacha20poly1305_ietf_decrypt(out.get() + chunk * file_chunk_size, nullptr,
                                                          nullptr, raw(sealed) + chunk * sealed_chunk_size,
                                                          sealed_chunk_size, nullptr, 0, raw(nonce),
                                                          raw(key.key.reveal())))
                std::abort();
        }
    };
    measure_beside(state, [&] { benchmark::DoNotOptimize(open_file_stream(key, sealed).value()); }, 1.25,
                   bare_calls, bare, {.note = note});
}
BENCHMARK(e2e_open_100_mib)->Unit(benchmark::kMillisecond)->Iterations(5);

void e2e_open_200_channel_messages(benchmark::State& state)
{
    FakeShell shell;
    FakeSystem pc;
    Core core(shell, pc.platform(), std::make_shared<ManualClock>(), "1", pc.folders->data());
    auto service = make_fake_api(core);
    make_store(core).value();
    FakeKeys people(*service);
    auto me = people.give_to(core, "sam");
    std::vector<Identity> authors;
    for (int number = 0; number < 10; ++number)
        authors.push_back(people.add(fmt::format("member{}", number)));
    auto place = people.add_channel("c1", *authors[0], *me);

    // What the bare calls read is put together beforehand, so that decoding and joining strings
    // does not count as their time.
    struct Bare {
        Bytes envelope, signed_bytes, bound, key;
    };
    std::vector<ToOpen> items;
    std::vector<Bare> prepared;
    for (std::size_t number = 0; number < 200; ++number) {
        const auto& author = *authors[number % authors.size()];
        items.push_back({"id",
                         channel_text(author, place, {.t = std::string(120, 'x'), .r = std::string(36, 'r')}),
                         author.username});
        auto envelope = decode_group_text(items.back().body).value();
        // The last 64 bytes of an envelope are the signature over all before them. The first 34
        // are bound to the cipher text as additional data and end in the 12-byte nonce, which
        // starts at 22.
        prepared.push_back({envelope, "pexlo-e2e-group-v1msg|c1" + envelope.substr(0, envelope.size() - 64),
                            envelope.substr(0, 34) + "msg|c1", author.keys.published.sign});
    }
    auto ours = [&] { open_channel_items(core, "c1", "msg", items).back().text.value(); };
    auto bare = [&] {
        // Has to hold the envelope less 34 bytes of head, 64 of signature and 16 of tag, so longer
        // messages above need a larger buffer.
        unsigned char plain[400];
        for (const auto& [envelope, signed_bytes, bound, key] : prepared)
            if (crypto_sign_verify_detached(raw(envelope) + envelope.size() - 64, raw(signed_bytes),
                                            signed_bytes.size(), raw(key)) ||
                crypto_aead_chacha20poly1305_ietf_decrypt(plain, nullptr, nullptr, raw(envelope) + 34,
                                                          envelope.size() - 98, raw(bound), bound.size(),
                                                          raw(envelope) + 22, raw(place.key->reveal())))
                std::abort();
    };
    // Once untimed, so that the look-up of the authors' keys is over before the measuring starts
    // and can be counted by itself.
    ours();
    auto requests = std::ranges::count(service->take_all(), "POST /app/e2e/keys", &FakeHttp::Asked::request);
    measure_beside(state, ours, 1.5, bare_calls, bare,
                   {.note = fmt::format("; {} key request the first time", requests)});
}
BENCHMARK(e2e_open_200_channel_messages)->Unit(benchmark::kMillisecond)->Iterations(20);

void e2e_safety_number(benchmark::State& state)
{
    VerifiedIdentity one{Bytes(16, '1'), generate_e2e_identity(1)->published},
        other{Bytes(16, '2'), generate_e2e_identity(1)->published};
    // 4002 hashes in a chain: each digest overwrites the first 64 bytes of the next input. With
    // its padding, an input of 96 bytes still fits one SHA-512 block of 128.
    auto bare = [] {
        unsigned char input[96] = {};
        for (int round = 0; round < 2 * 2001; ++round)
            crypto_hash_sha512(input, input, sizeof input);
    };
    measure_beside(
        state, [&] { benchmark::DoNotOptimize(safety_number(one, other)); }, 1.5, bare_calls, bare);
}
BENCHMARK(e2e_safety_number)->Unit(benchmark::kMillisecond)->Iterations(100);

}
}
