// The one place that knows every feature.
#pragma once

#include "core/commands.h"

namespace pexlo {

// What pages load from "NAME://localhost/…". `serve` runs on a thread that may wait; none is a failed
// request.
struct Scheme {
    const char* name = nullptr;
    std::optional<SchemeContent> (*serve)(Core&, const SchemeRequest&) = nullptr;
};

void add_commands(Commands& commands);
std::vector<Scheme> feature_schemes();

// Makes each feature's state, as the last run left it.
Result<> make_features(Core& core);
// Starts what runs beside the windows.
void begin_features(Core& core);

}
