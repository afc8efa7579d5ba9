#pragma once

#include "base/result.h"
#include "base/secret.h"

namespace pexlo {

// Bytes fit for keys, from the system's secure source.
Result<Bytes> random_bytes(std::size_t count);

// A random identifier: "123e4567-e89b-42d3-a456-426614174000".
Result<std::string> random_uuid();

}
