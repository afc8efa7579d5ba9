#include "platform/processes.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <climits>
#include <csignal>
#include <ranges>
#include <unordered_map>

#include <dirent.h>
#include <fcntl.h>
#include <fmt/format.h>
#include <sys/stat.h>
#include <unistd.h>

#include "base/guarded.h"
#include "base/text.h"
#include "platform/drives.h"
#include "platform/linux/launch.h"
#include "platform/linux/menu.h"
#include "platform/linux/mounts.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

// Programs that run others: the command line names the one that is meant.
constexpr std::string_view wine_loaders[] = {"wine", "wine64", "wine-preloader", "wine64-preloader"};
constexpr std::string_view interpreters[] = {"sh",     "bash", "dash", "zsh", "ksh",
                                             "python", "perl", "ruby", "lua"};

constexpr std::string_view system_folders[] = {
    "z:\\usr\\bin\\",   "z:\\usr\\sbin\\",  "z:\\usr\\lib\\",     "z:\\usr\\lib32\\",
    "z:\\usr\\lib64\\", "z:\\usr\\share\\", "z:\\usr\\libexec\\", "z:\\bin\\",
    "z:\\sbin\\",       "z:\\lib\\",        "z:\\lib64\\",
};

// What sandboxes bring along in place of those.
constexpr std::string_view runtimes[] = {"\\flatpak\\runtime\\", "\\steamlinuxruntime"};

// The list is asked for every few seconds, and looking at a process costs as much as listing ten. So only new
// ones are looked at each time; those that could be games every other time while they are not too many, and
// the rest now and then.
constexpr int looks_at_new = 10;
constexpr std::size_t most_looked_at = 150;
constexpr std::uint64_t passes_between_looks = 2, passes_between_rare_looks = 8;

// What /proc says that a process runs.
struct Running {
    std::string program; // a Unix path; as it was asked for under Wine, "C:\Games\foo.exe", and for scripts
    bool under_wine = false;
    std::string started_in; // for a program without a folder, which may change its own later
};

enum class Look {
    Running,
    Closed, // ours, but it lets nobody see its program
    Ended,
    AnotherUsers,
};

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

std::vector<std::string> command_line(ProcessId process)
{
    auto line = read_file(proc(process, "cmdline"), 4u << 20).value_or("");
    std::vector<std::string> arguments;
    for (auto argument : split(line, '\0'))
        arguments.emplace_back(argument);
    return arguments; // the last one is empty
}

std::optional<std::string> variable(ProcessId process, std::string_view name)
{
    auto environment = read_file(proc(process, "environ"), 4u << 20).value_or("");
    for (auto entry : split(environment, '\0'))
        if (entry.starts_with(name) && entry.substr(name.size()).starts_with('='))
            return std::string(entry.substr(name.size() + 1));
    return std::nullopt;
}

bool names_drive(std::string_view path)
{
    return path.size() > 2 && path[1] == ':' && (path[2] == '\\' || path[2] == '/');
}

// "python3.11" is python.
bool is_interpreter(std::string_view program)
{
    auto name = last_part(program);
    name = name.substr(0, name.find_last_not_of("0123456789.") + 1);
    return std::ranges::find(interpreters, name) != std::end(interpreters);
}

// Empty for an interpreter that waits for commands, or got them instead of a file.
std::string script_in(const std::vector<std::string>& line)
{
    for (const auto& argument : line | std::views::drop(1)) {
        if (!argument.starts_with('-'))
            return argument;
        if (!argument.starts_with("--") && (argument.ends_with('c') || argument.ends_with('m')))
            break;
    }
    return "";
}

Look look_at_own(ProcessId process, Running& running)
{
    errno = 0;
    running = {.program = link_target(proc(process, "exe"))};
    if (running.program.empty()) {
        // One that ended and was not collected by its parent has no program any more, nor has a part of the
        // kernel.
        if (errno != EACCES && errno != EPERM)
            return Look::Ended;
        running.program = command_line(process).front();
        return running.program.empty() ? Look::Ended : Look::Closed;
    }
    if (running.program.ends_with(" (deleted)")) // replaced by an update while it runs
        running.program.resize(running.program.size() - 10);
    running.under_wine =
        std::ranges::find(wine_loaders, last_part(running.program)) != std::end(wine_loaders);
    if (running.under_wine || is_interpreter(running.program)) {
        auto line = command_line(process);
        if (auto asked = running.under_wine ? line.front() : script_in(line); !asked.empty()) {
            running.program = std::move(asked);
            if (!names_drive(running.program) && !running.program.starts_with('/'))
                running.started_in = link_target(proc(process, "cwd"));
        }
    }
    return Look::Running;
}

Look look_at(ProcessId process, Running& running)
{
    struct stat folder;
    if (stat(proc(process, "").c_str(), &folder) != 0)
        return Look::Ended;
    return folder.st_uid == geteuid() ? look_at_own(process, running) : Look::AnotherUsers;
}

// The Wine prefix in which a process runs: Proton gives every game one of its own.
std::optional<Path> prefix_of(ProcessId process)
{
    auto prefix = variable(process, "WINEPREFIX"), home = variable(process, "HOME");
    if (!prefix && home)
        prefix = *home + "/.wine";
    return prefix && prefix->starts_with('/') ? std::optional(path_out_here(process, *prefix)) : std::nullopt;
}

// An AppImage shows its content in a folder whose name is another one each time: all in there is that file.
std::string file_around(ProcessId process, const std::string& program)
{
    if (!program.contains("/.mount_"))
        return program;
    auto content = variable(process, "APPDIR"), file = variable(process, "APPIMAGE");
    return content && file && program.starts_with(*content + '/') ? *file : program;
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
                one.look =
                    !is_new && one.look == Look::Running ? look_at_own(process, now) : look_at(process, now);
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
            if (one.look == Look::Running || one.look == Look::Closed)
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
        if (running.program.starts_with('/'))
            return drives_->to_windows(path_out_here(process, file_around(process, running.program)));
        // A drive may be another one in the game's own prefix, and a folder a link: all that names one
        // program comes out as one path.
        auto native = names_drive(running.program) ? file_on_drive(process, running.program)
                                                   : file_from_folder(process, running);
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

    std::optional<PcPath> started_as(ProcessId process) override
    {
        auto program = variable(process, started_variable);
        return program ? drives_->to_windows(*program) : std::nullopt;
    }

    bool shows(ProcessId host, ProcessId process) override
    {
        Running around, inside;
        // A window manager that may take the processor first lets nobody see its program.
        if (auto look = look_at(host, around); look != Look::Running && look != Look::Closed)
            return false;
        auto name = to_lower(last_part(around.program));
        // Wine's desktop in a window, which all programs of its prefix share.
        if (around.under_wine && name == "explorer.exe") {
            auto line = command_line(host);
            return std::ranges::any_of(line, [](auto& word) { return word.starts_with("/desktop"); }) &&
                   look_at(process, inside) == Look::Running && inside.under_wine &&
                   prefix_of(host) == prefix_of(process);
        }
        // A window manager in a window, for the game that it starts.
        auto above = name.starts_with("gamescope") ? parent(process) : std::nullopt;
        while (above.value_or(0) > 1 && above != host)
            above = parent(*above);
        return above == host;
    }

    ProcessId own() const override { return static_cast<ProcessId>(getpid()); }

    bool is_system_program(std::string_view path) const override
    {
        auto place = normalize_dir(path);
        // Every Wine prefix brings a Windows of its own, also the one that Proton gives to a game.
        return place.contains(":\\windows\\") || place.contains("\\drive_c\\windows\\") ||
               std::ranges::any_of(runtimes, [&](auto runtime) { return place.contains(runtime); }) ||
               std::ranges::any_of(system_folders, [&](auto folder) { return place.starts_with(folder); });
    }

    Offered offered(std::string_view path) override
    {
        auto program = drives_->to_native(path);
        return program ? menu_.lock()->offered(*program) : Offered::No;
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
        bool rarely = one.is_common || known.others > most_looked_at;
        return (known.pass + process) % (rarely ? passes_between_rare_looks : passes_between_looks) == 0;
    }

    std::optional<Path> file_on_drive(ProcessId process, const std::string& asked) const
    {
        auto prefix = prefix_of(process);
        std::error_code error;
        bool ours = !prefix || std::filesystem::equivalent(*prefix, pc_, error);
        auto native = (ours ? drives_ : linux_drives(*prefix))->to_native(asked);
        // A drive that leads out of the prefix was named as the process sees it.
        if (native && prefix &&
            !native->string().starts_with(std::filesystem::weakly_canonical(*prefix, error).string() + '/'))
            return path_out_here(process, native->string());
        return native;
    }

    std::optional<Path> file_from_folder(ProcessId process, const Running& running)
    {
        auto started_in = first_folder(process).value_or(running.started_in);
        auto folder = drives_->to_windows(path_out_here(process, started_in));
        return folder ? drives_->to_native(join(*folder, running.program)) : std::nullopt;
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
    Guarded<Menu> menu_;
};

}

std::shared_ptr<Processes> linux_processes(const Path& pc, std::shared_ptr<Drives> drives)
{
    return std::make_shared<LinuxProcesses>(pc, std::move(drives));
}

}
