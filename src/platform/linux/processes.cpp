#include "platform/processes.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <climits>
#include <csignal>
#include <unordered_map>

#include <dirent.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/guarded.h"
#include "base/text.h"
#include "platform/drives.h"
#include "platform/linux/launch.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

// Programs that run Windows programs: the command line names the one that is meant.
constexpr std::string_view wine_loaders[] = {"wine", "wine64", "wine-preloader", "wine64-preloader"};

constexpr std::string_view system_folders[] = {
    "z:\\usr\\bin\\",   "z:\\usr\\sbin\\",  "z:\\usr\\lib\\",     "z:\\usr\\lib32\\",
    "z:\\usr\\lib64\\", "z:\\usr\\share\\", "z:\\usr\\libexec\\", "z:\\bin\\",
    "z:\\sbin\\",       "z:\\lib\\",        "z:\\lib64\\",
};

// The list is asked for every few seconds, and looking at a process costs as much as listing ten. So only new
// ones and those that could be games are looked at each time, and these too only while they are not too many.
constexpr int looks_at_new = 10;
constexpr std::size_t most_looked_at = 150;
constexpr std::uint64_t passes_between_looks = 8; // at the others

// What /proc says that a process runs.
struct Running {
    std::string program; // a Unix path; under Wine as it was asked for, "C:\Games\foo.exe" or just "foo.exe"
    bool under_wine = false;
    std::string started_in; // for a program without a folder, which may change its own later
};

enum class Look { Running, Ended, NotOurs };

std::string proc(ProcessId process, std::string_view file)
{
    return fmt::format("/proc/{}/{}", process, file);
}

std::string_view last_part(std::string_view path)
{
    return path.substr(path.find_last_of("/\\") + 1);
}

std::string link_target(const std::string& path)
{
    std::array<char, PATH_MAX> target;
    auto size = readlink(path.c_str(), target.data(), target.size());
    return size < 0 ? std::string() : std::string(target.data(), static_cast<std::size_t>(size));
}

std::string first_argument(ProcessId process)
{
    auto line = read_file(proc(process, "cmdline"), 4u << 20).value_or("");
    return line.substr(0, line.find('\0'));
}

bool names_drive(std::string_view path)
{
    return path.size() > 2 && path[1] == ':' && (path[2] == '\\' || path[2] == '/');
}

Look look_at(ProcessId process, Running& running)
{
    errno = 0;
    running = {link_target(proc(process, "exe"))};
    if (running.program.empty()) {
        // One that ended and was not collected by its parent has no program any more, nor has a part of the
        // kernel.
        if (errno != EACCES && errno != EPERM)
            return Look::Ended;
        running.program = first_argument(process);
        return running.program.empty() ? Look::Ended : Look::NotOurs;
    }
    if (running.program.ends_with(" (deleted)")) // replaced by an update while it runs
        running.program.resize(running.program.size() - 10);
    if (std::ranges::find(wine_loaders, last_part(running.program)) != std::end(wine_loaders))
        if (auto asked = first_argument(process); !asked.empty()) {
            running.program = std::move(asked);
            running.under_wine = true;
            if (!names_drive(running.program) && !running.program.starts_with('/'))
                running.started_in = link_target(proc(process, "cwd"));
        }
    return Look::Running;
}

// The Wine prefix in which a process runs: Proton gives every game one of its own.
std::optional<Path> prefix_of(ProcessId process)
{
    auto environment = read_file(proc(process, "environ"), 4u << 20).value_or("");
    std::optional<Path> home;
    for (auto variable : split(environment, '\0')) {
        if (variable.starts_with("WINEPREFIX=/"))
            return variable.substr(11);
        if (variable.starts_with("HOME=/"))
            home = Path(variable.substr(5)) / ".wine";
    }
    return home;
}

class LinuxProcesses final : public Processes {
public:
    LinuxProcesses(Path pc, std::shared_ptr<Drives> drives) : pc_(std::move(pc)), drives_(std::move(drives))
    {}

    std::vector<ProcessEntry> list() override
    {
        std::vector<ProcessEntry> entries;
        auto known = known_.lock();
        auto pass = ++known->pass;
        std::size_t others = 0;
        auto* folder = opendir("/proc");
        if (!folder)
            return entries;
        while (const auto* entry = readdir(folder)) {
            ProcessId process = 0;
            std::string_view name = entry->d_name;
            if (std::from_chars(name.data(), name.data() + name.size(), process).ptr !=
                name.data() + name.size())
                continue;
            auto& one = known->processes[process];
            // The folder's number tells a process from a later one with the same id.
            bool is_new = one.inode != entry->d_ino;
            if (is_new || is_due(one, process, *known)) {
                Running now;
                one.look = look_at(process, now);
                ++one.looks;
                if (is_new || one.running.program != now.program) {
                    one.running = std::move(now);
                    one.name = to_lower(utf8_lossy(last_part(one.running.program)));
                    one.is_common = one.running.program.starts_with("/usr/");
                    one.looks = 0;
                }
                one.inode = entry->d_ino;
            }
            one.pass = pass;
            if (one.look != Look::Ended)
                entries.push_back({one.name, process});
            others += one.look == Look::Running && !one.is_common;
        }
        closedir(folder);
        known->others = others;
        std::erase_if(known->processes, [&](const auto& one) { return one.second.pass != pass; });
        return entries;
    }

    std::optional<PcPath> image_path(ProcessId process) override
    {
        Running running;
        // Some programs never were a file.
        if (look_at(process, running) != Look::Running || running.program.starts_with("/memfd:"))
            return std::nullopt;
        if (!running.under_wine || running.program.starts_with('/'))
            return drives_->to_windows(running.program);
        // A drive may be another one in the game's own prefix, and a folder a link: all that names one
        // program comes out as one path.
        auto prefix = prefix_of(process);
        std::error_code error;
        auto drives =
            !prefix || std::filesystem::equivalent(*prefix, pc_, error) ? drives_ : linux_drives(*prefix);
        auto asked = running.program;
        if (!names_drive(asked)) {
            auto folder = drives->to_windows(first_folder(process).value_or(running.started_in));
            if (!folder)
                return std::nullopt;
            asked = join(*folder, asked);
        }
        auto native = drives->to_native(asked);
        return native ? drives_->to_windows(*native) : std::nullopt;
    }

    std::optional<ProcessId> parent(ProcessId process) override
    {
        // "123 (any (name) here) S 45 …"
        auto facts = read_file(proc(process, "stat"), 65536).value_or("");
        auto behind_name = facts.rfind(')');
        if (behind_name == facts.npos || behind_name + 4 >= facts.size())
            return std::nullopt;
        ProcessId parent = 0;
        std::from_chars(facts.data() + behind_name + 4, facts.data() + facts.size(), parent);
        return parent;
    }

    ProcessId own() const override { return static_cast<ProcessId>(getpid()); }

    bool is_system_program(std::string_view path) const override
    {
        auto place = normalize_dir(path);
        // Every Wine prefix brings a Windows of its own, also the one that Proton gives to a game.
        return place.contains(":\\windows\\") || place.contains("\\drive_c\\windows\\") ||
               std::ranges::any_of(system_folders, [&](auto folder) { return place.starts_with(folder); });
    }

    Result<> start(std::string_view program, const std::vector<std::string>& arguments,
                   std::string_view folder) override
    {
        auto native = drives_->to_native(program);
        auto place = drives_->to_native(folder.empty() ? parent_folder(program) : folder);
        std::error_code error;
        if (!native || !place || !std::filesystem::is_regular_file(*native, error))
            return word("missing");
        return launch(*native, arguments, *place, pc_);
    }

    void ask_to_end(ProcessId process) override { send(SIGTERM, process); }
    void end(ProcessId process) override { send(SIGKILL, process); }

    void set_priority(ProcessId process, bool above_normal) override
    {
        // Each thread has a priority of its own.
        std::error_code error;
        for (std::filesystem::directory_iterator thread(proc(process, "task"), error), end;
             !error && thread != end; thread.increment(error)) {
            auto name = thread->path().filename().string();
            id_t id = 0;
            std::from_chars(name.data(), name.data() + name.size(), id);
            setpriority(PRIO_PROCESS, id, above_normal ? -5 : 0);
        }
    }

private:
    struct Known {
        ino_t inode = 0;
        Look look = Look::Ended;
        Running running;
        std::string name;
        bool is_common = false; // a program that the system brings along
        int looks = 0;          // since it became this program
        std::uint64_t pass = 0;
    };
    struct KnownProcesses {
        std::unordered_map<ProcessId, Known> processes;
        std::uint64_t pass = 0;
        std::size_t others = 0; // that run and are not common
    };

    void send(int signal, ProcessId process) const
    {
        // Numbers from 1 down mean groups of processes, or all of them.
        if (process > 1 && process <= INT_MAX && process != own())
            kill(static_cast<pid_t>(process), signal);
    }

    static bool is_due(const Known& one, ProcessId process, const KnownProcesses& known)
    {
        // A game's process may still be that of a protected program, which starts it. Later, what ended or
        // belongs to somebody else stays so; all others may end uncollected, or turn into another program.
        if (one.looks < looks_at_new || one.look != Look::Running)
            return one.looks < looks_at_new;
        return (!one.is_common && known.others <= most_looked_at) ||
               (known.pass + process) % passes_between_looks == 0;
    }

    // Where a process was when it was first seen.
    std::optional<std::string> first_folder(ProcessId process)
    {
        struct stat facts;
        if (stat(proc(process, "").c_str(), &facts) != 0)
            return std::nullopt;
        return known_.with([&](const KnownProcesses& known) -> std::optional<std::string> {
            auto found = known.processes.find(process);
            if (found == known.processes.end() || found->second.inode != facts.st_ino)
                return std::nullopt;
            return found->second.running.started_in;
        });
    }

    Path pc_;
    std::shared_ptr<Drives> drives_;
    Guarded<KnownProcesses> known_;
};

}

std::shared_ptr<Processes> linux_processes(const Path& pc, std::shared_ptr<Drives> drives)
{
    return std::make_shared<LinuxProcesses>(pc, std::move(drives));
}

}
