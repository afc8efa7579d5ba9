/*
 * Measures how long to_json and from_json take for a library of 5000 made-up games. Both
 * benchmarks prepare their input before the timed loop, so only the conversion counts. Each then
 * has limit() time the plain JSON library on the same text and shows the outcome as a label beside
 * the measurement. The label is for the reader to compare; nothing here fails when the time
 * exceeds it.
 */
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "base/yardstick.h"
#include "records/games.h"

namespace pexlo {

namespace {

// The games depend on `i` alone, so every run measures the same text. One in three is installed
// and three in four have a card, which makes 3750 cards. The names hold quotes that JSON must
// escape, and the card titles hold characters outside ASCII, so both paths of string handling get
// work.
std::vector<LibraryGame> library()
{
    std::vector<LibraryGame> games;
    for (int i = 0; i < 5000; ++i) {
        auto number = std::to_string(i);
        LibraryGame game;
        game.key = "STEAM:" + number;
        game.externalId = number;
        game.name = "The \"Long\" Road Home " + number;
        game.installed = i % 3 == 0;
        game.minutes = i * 7;
        game.lastPlayedAt = "2026-12-26T09:00:00Z";
        game.lookedUp = true;
        if (i % 4 != 0) {
            GameCard card;
            card.slug = "the-long-road-home-" + number;
            card.title = "The “Long” Road Home " + number;
            card.coverUrl = "https://pexlo.example/covers/" + number + ".jpg";
            // Runs from 1990 to 2025 and then starts over.
            card.releaseYear = 1990 + i % 36;
            card.index = i * 0.01;
            card.status = LibraryStatus::WantToPlay;
            game.pexlo = std::move(card);
        }
        games.push_back(std::move(game));
    }
    return games;
}

// Half as long again as the JSON library alone takes for the same text.
template <class Work>
std::string limit(Work work)
{
    // Starts above any real time, so the first run replaces it. The fastest of ten runs counts,
    // because other load on the machine can only make a run slower. A best of 40 ms gives "limit
    // 60.0 ms".
    double best = 1e9;
    for (int i = 0; i < 10; ++i)
        best = std::min(best, processor_milliseconds([&] { benchmark::DoNotOptimize(work()); }));
    return fmt::format("limit {:.1f} ms", best * 1.5);
}

void write_library_of_5000_games(benchmark::State& state)
{
    auto games = library();
    for (auto _ : state)
        benchmark::DoNotOptimize(to_json(games));
    // Static, because the benchmark library may call this function several times while it settles
    // on a number of iterations, and the limit needs measuring just once. The text is parsed in
    // the capture, outside the measured work, so that only dump() is timed.
    static const auto label = limit([value = json::parse(to_json(games))] { return value.dump(); });
    state.SetLabel(label);
}
BENCHMARK(write_library_of_5000_games)->Unit(benchmark::kMillisecond);

void read_library_of_5000_games(benchmark::State& state)
{
    auto text = to_json(library());
    for (auto _ : state)
        benchmark::DoNotOptimize(from_json<std::vector<LibraryGame>>(std::string_view(text)));
    // Capturing `text` by reference is fine although the label outlives it: limit() has finished
    // with the lambda by the time it returns.
    static const auto label = limit([&text] { return json::parse(text); });
    state.SetLabel(label);
}
BENCHMARK(read_library_of_5000_games)->Unit(benchmark::kMillisecond);

}

}
