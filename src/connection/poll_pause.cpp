#include "connection/poll_pause.h"

#include <algorithm>
#include <random>
#include <utility>

namespace pexlo {

namespace {

constexpr int most_failures = 5; // more do not make the pause longer

}

Milliseconds jittered(Milliseconds time)
{
    thread_local std::minstd_rand random(std::random_device{}());
    return time * std::uniform_int_distribution(500, 1499)(random) / 1000;
}

Milliseconds pause_after_nothing(Milliseconds held)
{
    return held < Seconds(2) ? jittered(Seconds(3)) : Milliseconds(0);
}

bool PollPause::answered()
{
    failures_ = unreadable_ = 0;
    was_there_ = true;
    return std::exchange(failed_, false);
}

Milliseconds PollPause::after(const Error& error)
{
    failed_ = true;
    unreadable_ = error.status() == 502 ? unreadable_ + 1 : 0;
    bool is_missing = error.status() == 404 || error.status() == 405;
    // A web front answers so while the service is away. Only one that never had this request, however often
    // it was asked, is left alone for long.
    bool may_come_back = is_missing && (was_there_ || failures_ < most_failures);
    if (error.kind() == Error::Kind::Offline || may_come_back) {
        failures_ = std::min(failures_ + 1, most_failures);
        return jittered(std::min(Seconds(5 << failures_), Seconds(120)));
    }
    if (error.kind() == Error::Kind::Unpaired)
        return jittered(Seconds(5));
    if (error.status() == 502)
        return jittered(Seconds(2));
    return jittered(is_missing ? Minutes(10) : Minutes(1));
}

}
