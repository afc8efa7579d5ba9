#pragma once

#include <string>

namespace pexlo {

// The language in which the person's desktop speaks: "cs", "en". Empty when it names none.
std::string desktop_language();

// How it writes dates and times, which may be chosen apart from its language: "de-DE". Empty when it does not
// say.
std::string desktop_dates();

}
