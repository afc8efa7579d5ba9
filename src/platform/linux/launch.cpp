#include "platform/linux/launch.h"

#include <cerrno>
#include <csignal>
#include <cstring>
#include <fstream>

#include <fcntl.h>
#include <linux/close_range.h>
#include <sys/wait.h>
#include <unistd.h>

namespace pexlo {

namespace {

bool is_windows_program(const Path& program)
{
    char start[2] = {};
    std::ifstream(program, std::ios::binary).read(start, 2);
    return start[0] == 'M' && start[1] == 'Z';
}

// In the new process, where only calls that need no lock are safe: another thread may have held one.
[[noreturn]] void become(char* const* arguments, const char* folder, char* const* environment, int report)
{
    setsid();
    auto process = fork();
    if (process > 0) // the system is its parent from here on, and collects it when it ends
        _exit(0);
    sigset_t none;
    sigemptyset(&none);
    sigprocmask(SIG_SETMASK, &none, nullptr);
    signal(SIGPIPE, SIG_DFL);
    if (int nothing = open("/dev/null", O_RDWR); nothing >= 0)
        for (int stream = 0; stream <= 2; ++stream)
            dup2(nothing, stream);
    close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
    // Only a bare name is searched for: the search hands a damaged program to the shell, and calls that a
    // start.
    if (process == 0 && chdir(folder) == 0)
        (std::strchr(arguments[0], '/') ? execve : execvpe)(arguments[0], arguments, environment);
    int reason = errno;
    [[maybe_unused]] auto written = write(report, &reason, sizeof reason);
    _exit(127);
}

std::vector<char*> pointers_to(std::vector<std::string>& texts)
{
    std::vector<char*> pointers;
    for (auto& text : texts)
        pointers.push_back(text.data());
    pointers.push_back(nullptr);
    return pointers;
}

}

Result<> launch(const Path& program, const std::vector<std::string>& arguments, const Path& folder,
                const Path& pc)
{
    std::vector<std::string> line, environment;
    for (char** variable = environ; *variable; ++variable)
        environment.emplace_back(*variable);
    auto set = [&](std::string_view name, const Path& value) {
        auto start = std::string(name) + '=';
        std::erase_if(environment, [&](const auto& variable) { return variable.starts_with(start); });
        environment.push_back(start + value.string());
    };
    set(started_variable, program);
    bool needs_wine = is_windows_program(program);
    if (needs_wine) {
        line.emplace_back("wine");
        std::error_code error;
        if (std::filesystem::exists(pc / "system.reg", error))
            set("WINEPREFIX", pc);
    }
    line.push_back(program.string());
    line.insert(line.end(), arguments.begin(), arguments.end());

    int report[2];
    if (pipe2(report, O_CLOEXEC) != 0)
        return word("failed");
    auto line_pointers = pointers_to(line), environment_pointers = pointers_to(environment);
    auto child = fork();
    if (child == 0)
        become(line_pointers.data(), folder.c_str(), environment_pointers.data(), report[1]);
    close(report[1]);
    int reason = 0;
    bool failed = child < 0;
    if (!failed) {
        while (waitpid(child, nullptr, 0) < 0 && errno == EINTR) {
        }
        // The pipe closes by itself when the program takes over.
        ssize_t got;
        while ((got = read(report[0], &reason, sizeof reason)) < 0 && errno == EINTR) {
        }
        failed = got > 0;
    }
    close(report[0]);
    if (failed && needs_wine && reason == ENOENT)
        return said("This is a Windows game, and Wine, which runs them here, is not installed.");
    if (failed)
        return word(reason == ENOENT || reason == ENOTDIR ? "missing" : "failed");
    return {};
}

}
