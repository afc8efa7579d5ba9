// What the library costs while nobody looks at it, and how quickly it answers when somebody does.
#include <csignal>
#include <sys/wait.h>
#include <unistd.h>

#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "api/fake/fake_http.h"
#include "base/yardstick.h"
#include "core/app_state.h"
#include "library/launchers/test_pc.h"
#include "library/library.h"
#include "platform/processes.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr std::size_t processes = 500;
constexpr int tracked_games = 2000;
constexpr int stored_games = 5000, sessions_a_game = 20;

// Processes that only wait, ended with this.
class Crowd {
public:
    explicit Crowd(std::size_t size)
    {
        // The child stays in this loop until it is killed. If it came back from the constructor,
        // it would run the benchmarks a second time.
        while (children_.size() < size)
            if (auto child = fork(); child == 0)
                for (;;)
                    pause();
            else
                children_.push_back(child);
    }
    ~Crowd()
    {
        for (auto child : children_)
            kill(child, SIGKILL);
        // A second loop, so that the children end side by side instead of one after the other. A
        // child that nobody waits for would stay in the process table and be counted by the next
        // BusyPc.
        for (auto child : children_)
            waitpid(child, nullptr, 0);
    }

private:
    std::vector<pid_t> children_;
};

// A PC whose processes are this machine's, filled up with idle ones.
struct BusyPc : TestPc {
    BusyPc()
    {
        system.processes = linux_processes(root(), system.drives);
        // Only the difference is forked: with 180 processes running it is 320. A machine that has
        // 500 or more gets none, and its passes then look at more than the benchmark's name says.
        auto running = system.processes->list().size();
        crowd.emplace(running < processes ? processes - running : 0);
    }
    // Optional, because its size is known only once the machine's own processes have been counted.
    std::optional<Crowd> crowd;
};

void look_at_processes(benchmark::State& state)
{
    BusyPc pc;
    std::vector<ScannedGame> games;
    for (int i = 0; i < tracked_games; ++i)
        games.push_back({std::to_string(i), fmt::format("Game {}", i),
                         fmt::format("C:\\Program Files (x86)\\Steam\\steamapps\\common\\Game {}", i)});
    Tracker tracker(pc.system);
    tracker.set_library(std::move(games));
    std::int64_t now = 1'800'000'000;
    // The first pass stays outside the measurement, so that each measured one follows an earlier
    // look at the same processes.
    tracker.scan(now);
    // The clock moves on by three seconds with each pass, so the tracker never sees the same
    // moment twice.
    for (auto _ : state)
        benchmark::DoNotOptimize(tracker.scan(now += 3));
    state.SetLabel("limit 3 ms");
}
BENCHMARK(look_at_processes)
    ->Name("tracking pass, 500 processes, 2,000 games")
    ->Unit(benchmark::kMillisecond);

// Takes the same crowded PC as the tracking pass, so that the two times can be compared and the
// tracker's own share be told from that of the listing.
void list_processes(benchmark::State& state)
{
    BusyPc pc;
    for (auto _ : state)
        benchmark::DoNotOptimize(pc.system.processes->list());
}
BENCHMARK(list_processes)->Name("  of it the list of the processes")->Unit(benchmark::kMillisecond);

// Years of play, most of it known to the service.
struct FullLibrary {
    FullLibrary()
    {
        // The order counts: make_library listens to signals of core.app and core.windows, so both
        // have to be there before it.
        core.app = std::make_shared<AppState>();
        make_fake_api(core);
        if (!make_store(core))
            std::abort();
        make_windows(core);
        make_library(core);
        add_library_commands(commands);
        std::vector<ScannedGame> games;
        for (int i = 0; i < stored_games; ++i)
            games.push_back({std::to_string(i), fmt::format("Game {}", i), fmt::format("C:\\Games\\{}", i)});
        (void)core.store->replace_installed(games, 1);
        // A second connection to the store's own file, for rows that would be slow to bring about
        // through the library. One transaction holds them all.
        auto database = Database::open(core.data_folder / "pexlo.db").value();
        (void)database.transaction([&]() -> Result<> {
            // ?3 is used twice, so each session ends an hour after its start. They start a day
            // apart, and 5,000 games with 20 each make the 100,000 sessions.
            auto session = TRY(database.prepare("INSERT INTO sessions (client_ref, game_key, started_at, "
                                                "ended_at, minutes, active_minutes, uploaded) "
                                                "VALUES (?1, ?2, ?3, ?3 + 3600, 60, 55, 1)"));
            // The 1200 minutes are the sum of the game's 20 sessions of 60, so that the total
            // agrees with its rows.
            auto card =
                TRY(database.prepare("UPDATE games SET card = ?2, slug = ?3, looked_at = 1, minutes = 1200 "
                                     "WHERE key = ?1"));
            for (const auto& game : games) {
                for (int i = 0; i < sessions_a_game; ++i)
                    TRY(session.run(fmt::format("{}-{}", game.external_id, i), game.key(), i * 86400));
                GameCard known{.slug = "game-" + game.external_id,
                               .title = game.name,
                               .coverUrl =
                                   "https://images.pexlo.example/covers/" + game.external_id + "/large.jpg",
                               .releaseYear = 2020,
                               .index = 87.5,
                               .status = LibraryStatus::Playing};
                TRY(card.run(game.key(), to_json(known), known.slug));
            }
            return {};
        });
    }

    // Goes through the command, as the page does, so the time includes writing the JSON.
    std::string answer()
    {
        return commands.find("library_local")
            ->run({"library_local", core, nullptr, ParsedJson::object()})
            .value();
    }

    // Core is built from the shell and the system, so both must be declared before it.
    FakeSystem system;
    FakeShell shell;
    Core core{shell, system.platform(), std::make_shared<SystemClock>(), "1", system.folders->data()};
    Commands commands;
};

void answer_library(benchmark::State& state)
{
    FullLibrary library;
    auto answer = [&] {
        // Fewer than 100 bytes a game, 500,000 in all, mean that the answer is not the full
        // library, and its time would say nothing.
        if (library.answer().size() < stored_games * 100)
            state.SkipWithError("games are missing");
    };
    auto database = Database::open(library.core.data_folder / "pexlo.db").value();
    auto read_rows = [&] {
        // The rows that the answer needs, without cards parsed or JSON written. Only the key is
        // taken out of each row.
        auto rows =
            database.all("SELECT key, source, external_id, name, installed, minutes, last_played_at, "
                         "prompt_state, card, looked_at, found_outside, earlier_minutes, art_url FROM games "
                         "WHERE (installed = 1 OR minutes > 0 OR owned = 1) AND ignored = 0",
                         [](Row& row) {
                             std::string key;
                             row.into(key);
                             return key;
                         });
        benchmark::DoNotOptimize(rows);
    };
    measure_beside(state, answer, 15, "its plain SQL", read_rows);
}
BENCHMARK(answer_library)
    ->Name("library of 5,000 games with 100,000 sessions")
    ->Iterations(100)
    ->Unit(benchmark::kMillisecond);

// No card has been read yet.
void answer_library_first(benchmark::State& state)
{
    FullLibrary library;
    for (auto _ : state) {
        // A newly opened store has none of the cards that an earlier round read. Without this only
        // the first round would measure a first answer. The opening itself is part of the measured
        // time.
        library.core.store = Store::open(library.core.data_folder / "pexlo.db").value();
        benchmark::DoNotOptimize(library.answer());
    }
}
BENCHMARK(answer_library_first)
    ->Name("  the first time after a start")
    ->Iterations(10)
    ->Unit(benchmark::kMillisecond);

}

}
