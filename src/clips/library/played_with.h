#pragma once

#include "base/files.h"
#include "base/guarded.h"
#include "records/clips.h"

namespace pexlo {

// Who played along in the last four months, so that a clip can tell who was there. Times are unix
// milliseconds.
class PlayedWith {
public:
    explicit PlayedWith(Path file);

    void record(std::int64_t now, const std::vector<Mate>& people);
    void name_people(std::vector<ClipRow>& clips) const;

private:
    const Path file_;
    Guarded<std::vector<PlayedTogether>> stretches_;
};

}
