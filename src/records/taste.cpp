/*
 * Reads a DnaState so that only JSON of the wrong shape fails, not an unknown spelling.
 */
#include "records/taste.h"

namespace pexlo {

bool Value<DnaState>::read(Reading& reading, const ParsedJson& from, DnaState& to)
{
    // Takes a plain string or a map such as {"READY":null}.
    auto* text = read_choice(reading, from);
    if (!text)
        return false;
    to = from_spelling<DnaState>(*text).value_or(DnaState::Unavailable);
    return true;
}

}
