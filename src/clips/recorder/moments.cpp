/*
 * Turns a marked moment into a scene that waits until its end has passed and is then saved as a
 * clip. mark() files it by its end in waiting_; the call that finds the list empty starts serve()
 * as a job, and later calls ring the bell so that the job looks at the front again. The job ends
 * once it has emptied the list, or when the clock says that the program is stopping.
 */
#include "clips/recorder/moments.h"

#include <algorithm>

#include "modules/modules.h"

namespace pexlo {

namespace {

constexpr std::size_t most_waiting = 8;
constexpr std::int32_t least_importance = 3;

}

bool Moments::mark(Moment moment)
{
    auto film = recorder_.film();
    moment.at = std::min(moment.at, core_.clock->unix_millis());
    if (!film || moment.at < film->all().begins || moment.importance < least_importance ||
        !core_.modules->is_installed("clips"))
        return false;
    moment.before = std::min<Milliseconds>(moment.before, Seconds(120));
    moment.after = std::min<Milliseconds>(moment.after, Seconds(60));
    auto length = std::max(std::chrono::ceil<Seconds>(moment.before + moment.after), Seconds(2));
    WantedScene scene(std::move(film), (moment.at + moment.after.count()), length);

    auto until = [](const auto& one) { return one->scene.until; };
    auto added = std::make_shared<const Waiting>(std::move(moment), std::move(scene));
    auto before = waiting_.with([&](auto& waiting) {
        auto count = waiting.size();
        if (count < most_waiting)
            waiting.insert(std::ranges::upper_bound(waiting, until(added), {}, until), added);
        return count;
    });
    if (before == 0)
        core_.run([this] { serve(); });
    else
        core_.clock->ring(came_);
    return before < most_waiting;
}

void Moments::serve()
{
    for (;;) {
        auto next = waiting_.lock()->front();
        auto left = Milliseconds(next->scene.until - core_.clock->unix_millis());
        auto woke = core_.clock->wait(std::max(left, Milliseconds(0)), came_);
        if (woke == Clock::Woke::Stopping)
            return;
        if (woke == Clock::Woke::Bell) // Another one may be over sooner.
            continue;
        saver_.save_moment(next->moment, next->scene);
        // An entry stays listed while it is saved, so a mark() meanwhile counts it and starts no
        // second job. Removal and the test for emptiness share one lock for the same reason.
        auto waiting = waiting_.lock();
        waiting->remove(next);
        if (waiting->empty())
            return;
    }
}

}
