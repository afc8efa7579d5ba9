/*
 * Looks through /proc for the child process that does the page engine's sound, and ends it if the
 * sound server does not list it as a client. A young process gets time to connect first, during
 * which the server is asked again and again.
 */
#include "platform/linux/engine_sound.h"

#include <algorithm>
#include <charconv>

#include <unistd.h>

#include "base/folder.h"
#include "base/text.h"

namespace pexlo {

namespace {

constexpr auto connects_within = Seconds(5); // also on a PC that is busy

std::optional<ProcessId> engine_sound(Processes& processes)
{
    for (const auto& [name, kind, size, modified] : folder_entries("/proc")) {
        ProcessId process = 0;
        // Names that do not begin with a digit, such as "self", leave the number at zero and are
        // passed over.
        std::from_chars(name.data(), name.data() + name.size(), process);
        // Only children of this program count, so the sound process of another program with the
        // same engine is left alone.
        if (process != 0 && processes.parent(process) == processes.own() &&
            read_file(Path("/proc") / name / "cmdline").value_or("").contains("audio.mojom.AudioService"))
            return process;
    }
    return std::nullopt;
}

Seconds age_of(ProcessId process)
{
    // "123 (any (name) here) S 45 …": its start is the twentieth word behind the name.
    constexpr std::size_t start = 19;
    auto facts = read_file(Path("/proc") / std::to_string(process) / "stat").value_or("");
    // The last bracket is sought because the name may contain some itself. If there is none,
    // adding two wraps round to 1, and the minimum brings that to 0 for an empty text.
    auto words = split(std::string_view(facts).substr(std::min(facts.rfind(')') + 2, facts.size())), ' ');
    // Stays zero if the facts cannot be read; the process then seems as old as the running system
    // and gets no more waiting time.
    std::int64_t began = 0;
    if (words.size() > start)
        std::from_chars(words[start].data(), words[start].data() + words[start].size(), began);
    return std::chrono::floor<Seconds>(SystemClock().uptime()) - Seconds(began / sysconf(_SC_CLK_TCK));
}

}

bool end_lost_engine_sound(SoundServer& server, Processes& processes)
{
    auto process = engine_sound(processes);
    if (!process)
        return true;
    for (;;) {
        auto clients = server.clients();
        if (!clients)
            return false;
        if (std::ranges::find(*clients, *process) != clients->end())
            return true;
        // Checked after the client list, so even an old process is asked about once before it is
        // ended.
        if (age_of(*process) >= connects_within)
            break;
        server.run_until([] { return false; }, Milliseconds(100)); // it may be about to connect
    }
    processes.end(*process);
    return true;
}

}
