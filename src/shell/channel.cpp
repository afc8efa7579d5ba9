/*
 * Counts what the page has not taken yet; a newest message waits alone while that count is above
 * 0, and is delivered outside the lock.
 */
#include "shell/channel.h"

namespace pexlo {

void Channel::send_newest(std::string bytes)
{
    {
        auto flow = flow_.lock();
        if (flow->closed)
            return;
        if (flow->untaken > 0) {
            flow->newest = std::move(bytes);
            return;
        }
        flow->untaken = 1;
    }
    deliver(std::move(bytes), true);
}

void Channel::page_took_one()
{
    auto next = flow_.with([](Flow& flow) -> std::optional<std::string> {
        // The count stays at 1, because the waiting message takes the place of the one just taken.
        if (flow.untaken == 1 && flow.newest)
            return std::exchange(flow.newest, std::nullopt);
        flow.untaken -= flow.untaken > 0;
        return std::nullopt;
    });
    if (next)
        deliver(std::move(*next), true);
}

void Channel::send(std::string message, bool bytes)
{
    // The raised count is never 0 here, so only a closed channel holds a message back.
    if (flow_.with([](Flow& flow) { return !flow.closed && ++flow.untaken; }))
        deliver(std::move(message), bytes);
}

}
