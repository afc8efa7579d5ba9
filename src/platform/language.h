#pragma once

#include <string>

namespace pexlo {

// The language in which the person's desktop speaks: "cs", "en". Empty when it names none.
std::string desktop_language();

// How it writes dates and times, where that was chosen apart from its language: "de-DE", else empty.
std::string desktop_dates();

}
