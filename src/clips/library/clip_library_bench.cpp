/*
 * Times a listing of 30,000 files together with its conversion to JSON. The label sets beside it a
 * limit of three times what the find command needs for the same folder, so that the figure can be
 * judged on a fast or a slow disk. Nothing fails when the limit is passed.
 */
#include <benchmark/benchmark.h>
#include <fmt/format.h>

#include "base/clock.h"
#include "clips/library/clip_library.h"
#include "platform/fake/fake_platform.h"

namespace pexlo {

// Up to the text that goes to the page.
void clips_list_of_30000_files(benchmark::State& state)
{
    FakeSystem pc;
    auto folder = pc.folders->videos() / "Pexlo";
    for (int i = 0; i < 30'000; ++i)
        (void)create_file(folder / fmt::format("Game {}/Pexlo 2026-12-26 {:05}.mp4", i % 50, i), "");

    // Printing size and time makes find look at each file, not just at the names.
    auto command = fmt::format("find '{}' -type f -printf '%p %s %T@\\n' > /dev/null", folder.string());
    std::chrono::duration<double, std::milli> find = Hours(1);
    for (int round = 0; round < 5; ++round) {
        auto began = std::chrono::steady_clock::now();
        if (std::system(command.c_str()) != 0)
            return state.SkipWithError("find failed");
        // The quickest of five rounds counts, which leaves out the slower ones before the disk
        // cache is warm.
        find = std::min<decltype(find)>(find, std::chrono::steady_clock::now() - began);
    }

    ClipLibrary library(pc.platform(), pc.folders->data());
    for (auto _ : state)
        benchmark::DoNotOptimize(to_json(library.list(folder, {})));
    state.SetLabel(fmt::format("limit {:.0f} ms, three times find's", 3 * find.count()));
}
BENCHMARK(clips_list_of_30000_files)->Unit(benchmark::kMillisecond)->Iterations(5);

}
