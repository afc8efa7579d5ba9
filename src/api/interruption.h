#pragma once

#include "base/result.h"

namespace pexlo {

// No answer, or one that broke off or does not read: another try may do better. Whether the service did what
// it was asked for stays open.
inline bool is_interruption(const Error& failure)
{
    return failure.kind() == Error::Kind::Offline || failure.status() == 502;
}

}
