// Which programs a sound belongs to, by who started whom.
#pragma once

#include <atomic>
#include <map>
#include <memory>
#include <set>
#include <span>

#include "platform/processes.h"

namespace pexlo {

// The process of Discord that started its others; none while it does not run. Of several Discords (another
// user's, a test version) one that plays something goes first.
std::optional<ProcessId> discord_root(Processes& processes, std::span<const ProcessId> playing = {});

enum class Voices { Heard, LeftOut };                      // of programs that people talk through
using VoicesChoice = std::shared_ptr<std::atomic<Voices>>; // may change while one listens

// The running programs at one moment, apart from Pexlo and, on request, the voice programs.
class OtherPrograms {
public:
    OtherPrograms(Processes& processes, Voices voices);

    // Nothing that is left out runs above or below it.
    bool may_be_heard(ProcessId process);
    // For the processes that play, the topmost processes of their programs; none lies below another.
    std::vector<ProcessId> roots_of(std::span<const ProcessId> playing);

private:
    std::vector<ProcessId> lineage(ProcessId process); // itself, its parent, and so on

    Processes& processes_;
    std::map<ProcessId, std::string> names_;
    std::set<ProcessId> left_out_, above_left_out_;
};

}
