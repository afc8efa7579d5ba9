// For measurements: some work beside the least that the same work could cost.
#pragma once

#include <ctime>
#include <functional>
#include <string>
#include <string_view>

#include <benchmark/benchmark.h>
#include <fmt/format.h>

namespace pexlo {

inline double processor_milliseconds(auto&& work)
{
    auto start = std::clock();
    work();
    return 1000.0 * static_cast<double>(std::clock() - start) / CLOCKS_PER_SEC;
}

struct MeasureOptions {
    std::function<void()> prepare = [] {}; // before each run of the work; not measured
    std::string note;                      // ends the label
};

// The two take turns, so that a busy machine slows both. The label states the limit, in milliseconds.
void measure_beside(benchmark::State& state, auto&& work, double most_times, std::string_view yardstick_name,
                    auto&& yardstick, const MeasureOptions& options = {})
{
    double own = 0, least = 0;
    for (auto _ : state) {
        state.PauseTiming();
        options.prepare();
        yardstick(); // It shall not pay for the caches and the memory that the work left cold.
        least += processor_milliseconds(yardstick);
        state.ResumeTiming();
        own += processor_milliseconds(work);
    }
    auto runs = static_cast<double>(state.iterations());
    state.SetLabel(fmt::format("limit {:.2f} ms: {:.2f} times the {:.2f} ms of {}, of {} allowed{}",
                               most_times * least / runs, own / least, least / runs, yardstick_name,
                               most_times, options.note));
}

}
