#include "connection/poll_pause.h"

#include <algorithm>
#include <random>
#include <utility>

namespace pexlo {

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
    return std::exchange(failed_, false);
}

Milliseconds PollPause::after(const Error& error)
{
    failed_ = true;
    unreadable_ = error.status() == 502 ? unreadable_ + 1 : 0;
    if (error.kind() == Error::Kind::Offline) {
        failures_ = std::min(failures_ + 1, 5);
        return jittered(std::min(Seconds(5 << failures_), Seconds(120)));
    }
    if (error.kind() == Error::Kind::Unpaired)
        return jittered(Seconds(5));
    switch (error.status()) {
    case 502:
        return jittered(Seconds(2));
    case 404:
    case 405: // a service without this request
        return jittered(Minutes(10));
    }
    return jittered(Minutes(1));
}

}
