/*
 * Sorts processes into programs by climbing from child to parent. discord_root() climbs as long as
 * the parent is Discord too. OtherPrograms takes the list of processes once, in its constructor,
 * and marks what is left out and everything above it; roots_of() then climbs from the sounding
 * processes to the highest ancestor whose whole tree can be captured without taking in a marked
 * one. Parents are asked for at each climb, while names stay as they were at the start.
 */
#include "platform/whose_sound.h"

#include <algorithm>

#include "base/text.h"
#include "platform/program_name.h"

namespace pexlo {

namespace {

constexpr std::string_view discord_names[] = {"discord", "discordcanary", "discordptb", "vesktop"};

constexpr std::string_view other_voice_names[] = {"teams",
                                                  "ms-teams",
                                                  "msteams",
                                                  "zoom",
                                                  "skype",
                                                  "lync",
                                                  "teamspeak",
                                                  "ts3client_win64",
                                                  "ts3client_win32",
                                                  "teamspeak3",
                                                  "mumble",
                                                  "telegram",
                                                  "whatsapp",
                                                  "signal",
                                                  "slack",
                                                  "webex",
                                                  "ciscocollabhost",
                                                  "viber",
                                                  "element",
                                                  "ts3client_linux_amd64",
                                                  "telegram-desktop",
                                                  "signal-desktop",
                                                  "element-desktop"};

// They start programs without being part of them.
constexpr std::string_view shell_names[] = {
    "explorer", "services",  "svchost",     "wininit",       "winlogon",
    "system",   "smss",      "csrss",       "lsass",         "userinit",
    "sihost",   "taskhostw", "taskeng",     "runtimebroker", "dllhost",
    "wmiprvse", "cmd",       "powershell",  "pwsh",          "windowsterminal",
    "wt",       "conhost",   "openconsole", "init",          "systemd",
    "sh",       "dash",      "bash",        "zsh",           "fish"};

}

// Roots with a sounding process below them, or sounding themselves, go before the silent ones, and
// among equals the lowest id wins. If 11 started 10 and 9 stands alone, the silent answer is 9;
// once 10 plays, it is 11.
std::optional<ProcessId> discord_root(Processes& processes, std::span<const ProcessId> playing)
{
    std::set<ProcessId> discord;
    for (const auto& process : processes.list())
        if (is_one_of(process.name, discord_names))
            discord.insert(process.pid);
    std::set<ProcessId> roots, heard;
    for (auto process : discord) {
        auto root = process;
        // No chain of distinct Discord processes is longer than their number, so the bound also
        // ends a climb through parent ids that form a circle.
        for (std::size_t level = 0; level < discord.size(); ++level) {
            auto parent = processes.parent(root).value_or(0);
            if (!discord.contains(parent))
                break;
            root = parent;
        }
        (std::ranges::find(playing, process) == playing.end() ? roots : heard).insert(root);
    }
    const auto& best = heard.empty() ? roots : heard;
    return best.empty() ? std::nullopt : std::optional(*best.begin());
}

OtherPrograms::OtherPrograms(Processes& processes, Voices voices)
    : processes_(processes), left_out_{processes.own()}
{
    for (auto& [name, process] : processes.list()) {
        if (voices == Voices::LeftOut &&
            (is_one_of(name, discord_names) || is_one_of(name, other_voice_names)))
            left_out_.insert(process);
        names_.emplace(process, std::move(name));
    }
    // This has to follow the loop above, because lineage() climbs only to processes that names_
    // holds. As a lineage begins with the process itself, above_left_out_ contains the left-out
    // processes too.
    for (auto process : left_out_)
        for (auto above : lineage(process))
            above_left_out_.insert(above);
}

// Both directions matter: capturing an ancestor of a left-out process would take that process in
// with the tree, and a descendant of one belongs to what is left out.
bool OtherPrograms::may_be_heard(ProcessId process)
{
    return !above_left_out_.contains(process) &&
           std::ranges::none_of(lineage(process), [&](auto above) { return left_out_.contains(above); });
}

std::vector<ProcessId> OtherPrograms::roots_of(std::span<const ProcessId> playing)
{
    std::set<ProcessId> found;
    for (auto process : playing) {
        if (!names_.contains(process) || !may_be_heard(process))
            continue;
        auto line = lineage(process);
        auto outside = std::find_if(line.begin() + 1, line.end(), [&](auto above) {
            return is_one_of(names_.at(above), shell_names) || above_left_out_.contains(above);
        });
        found.insert(*(outside - 1));
    }
    std::vector<ProcessId> roots;
    // A root's lineage contains the root itself, so a count of 1 means that no other root stands
    // above it. Otherwise the same sound would be captured twice.
    for (auto root : found)
        if (std::ranges::count_if(lineage(root), [&](auto above) { return found.contains(above); }) == 1)
            roots.push_back(root);
    return roots;
}

std::vector<ProcessId> OtherPrograms::lineage(ProcessId process)
{
    std::vector line{process};
    // The limit also ends a climb when parent ids form a circle.
    while (line.size() < 40) {
        auto parent = processes_.parent(line.back()).value_or(0);
        if (parent == line.back() || !names_.contains(parent))
            break;
        line.push_back(parent);
    }
    return line;
}

}
