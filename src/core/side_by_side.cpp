/*
 * Hands out the numbers below `count` from one shared counter to the caller and its helper jobs,
 * then waits on a latch until each number's work has ended.
 */
#include "core/side_by_side.h"

#include <algorithm>
#include <atomic>
#include <latch>

namespace pexlo {

void side_by_side(Core& core, std::size_t count, const std::function<void(std::size_t)>& work,
                  std::size_t most_at_once)
{
    struct Progress {
        explicit Progress(std::size_t count) : left(static_cast<std::ptrdiff_t>(count)) {}
        std::atomic<std::size_t> next = 0;
        std::latch left;
    };
    // Shared ownership, because a helper may start after the caller has returned. It then draws a
    // number not below `count` and leaves without touching `work`, which is held by reference.
    auto progress = std::make_shared<Progress>(count);
    // A job that begins after the last turn was taken touches nothing of the caller's.
    auto take_turns = [progress, count, &work] {
        for (std::size_t turn; (turn = progress->next++) < count;) {
            work(turn);
            progress->left.count_down();
        }
    };
    // Counts from 1 because the caller is a worker too: a count of 3 with a limit of 10 starts two
    // helpers.
    for (std::size_t helper = 1; helper < std::min(count, most_at_once); ++helper)
        core.run(take_turns);
    take_turns();
    // The caller may run out of turns while helpers still work on theirs, and `work` must outlive
    // those.
    progress->left.wait();
}

}
