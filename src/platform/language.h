#pragma once

#include <string>

namespace pexlo {

// The language in which the person's desktop speaks: "cs", "en". Empty when it names none.
std::string desktop_language();

}
