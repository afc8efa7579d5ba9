// A library of 5,000 games, written and read: as records, and by the JSON library alone for the same text.

#include <benchmark/benchmark.h>

#include "records/games.h"

namespace pexlo {

namespace {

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
            card.coverUrl = "https://pexlo.net/covers/" + number + ".jpg";
            card.releaseYear = 1990 + i % 36;
            card.index = i * 0.01;
            card.status = LibraryStatus::WantToPlay;
            game.pexlo = std::move(card);
        }
        games.push_back(std::move(game));
    }
    return games;
}

void records_write(benchmark::State& state)
{
    auto games = library();
    for (auto _ : state)
        benchmark::DoNotOptimize(to_json(games));
}
BENCHMARK(records_write)->Unit(benchmark::kMillisecond);

void library_alone_write(benchmark::State& state)
{
    auto value = json::parse(to_json(library()));
    for (auto _ : state)
        benchmark::DoNotOptimize(value.dump());
}
BENCHMARK(library_alone_write)->Unit(benchmark::kMillisecond);

void records_read(benchmark::State& state)
{
    auto text = to_json(library());
    for (auto _ : state)
        benchmark::DoNotOptimize(from_json<std::vector<LibraryGame>>(std::string_view(text)));
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * text.size()));
}
BENCHMARK(records_read)->Unit(benchmark::kMillisecond);

void library_alone_read(benchmark::State& state)
{
    auto text = to_json(library());
    for (auto _ : state)
        benchmark::DoNotOptimize(json::parse(text));
    state.SetBytesProcessed(static_cast<std::int64_t>(state.iterations() * text.size()));
}
BENCHMARK(library_alone_read)->Unit(benchmark::kMillisecond);

}

}
