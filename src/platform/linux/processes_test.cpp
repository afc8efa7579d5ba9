// Against real processes: /proc tells more than one would think of.
#include "platform/processes.h"

#include <algorithm>
#include <csignal>

#include <thread>

#include <gmock/gmock.h>
#include <spawn.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/files.h"
#include "platform/drives.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

class ProcessesTest : public testing::Test {
protected:
    ProcessesTest() { std::filesystem::create_directories(pc / "drive_c/Games/Foo"); }
    ~ProcessesTest() override
    {
        for (auto child : children) {
            kill(child, SIGKILL);
            waitpid(child, nullptr, 0);
        }
    }

    // Runs a program that just waits, under a name of its own, with what its command line is to say.
    ProcessId run(const Path& program, std::string called, std::vector<std::string> variables = {},
                  const Path& folder = "/")
    {
        std::filesystem::copy_file("/usr/bin/sleep", program, std::filesystem::copy_options::skip_existing);
        char* arguments[] = {called.data(), const_cast<char*>("60"), nullptr};
        std::vector<char*> environment;
        for (auto& variable : variables)
            environment.push_back(variable.data());
        environment.push_back(nullptr);
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        posix_spawn_file_actions_addchdir_np(&actions, folder.c_str());
        pid_t child = 0;
        EXPECT_EQ(posix_spawn(&child, program.c_str(), &actions, nullptr, arguments, environment.data()), 0);
        posix_spawn_file_actions_destroy(&actions);
        children.push_back(child);
        // The call returns before the new program's command line and environment can be read.
        auto told = Path("/proc") / std::to_string(child) / "cmdline";
        while (child && !read_file(told).value_or("").starts_with(called))
            std::this_thread::yield();
        return static_cast<ProcessId>(child);
    }
    std::optional<std::string> listed_name(ProcessId process)
    {
        auto list = processes->list();
        auto entry = std::ranges::find(list, process, &ProcessEntry::pid);
        return entry == list.end() ? std::nullopt : std::optional(entry->name);
    }

    TemporaryFolder folder;
    Path pc = std::filesystem::canonical(folder.path());
    std::shared_ptr<Processes> processes = linux_processes(pc, linux_drives(pc));
    std::vector<pid_t> children;
};

}

TEST_F(ProcessesTest, NamesProgramsByTheirFilesAlsoWhenThoseAreGone)
{
    auto program = pc / "drive_c/Games/Foo/A Rather Long Name.exe";
    auto process = run(program, "something else");
    EXPECT_EQ(listed_name(process), "a rather long name.exe");
    EXPECT_EQ(processes->image_path(process), "C:\\Games\\Foo\\A Rather Long Name.exe");
    EXPECT_EQ(processes->parent(process), processes->own());

    std::filesystem::remove(program); // as an update does
    EXPECT_EQ(listed_name(process), "a rather long name.exe");
    EXPECT_EQ(processes->image_path(process), "C:\\Games\\Foo\\A Rather Long Name.exe");
}

TEST_F(ProcessesTest, DoesNotListWhatEndedThoughItsParentNeverAsked)
{
    auto process = run(pc / "game.exe", "game.exe");
    for (int pass = 0; pass < 20; ++pass)
        EXPECT_TRUE(listed_name(process));
    processes->end(process);
    siginfo_t ended;
    waitid(P_PID, process, &ended, WEXITED | WNOWAIT); // it stays uncollected
    EXPECT_EQ(listed_name(process), std::nullopt);
    EXPECT_EQ(processes->image_path(process), std::nullopt);
}

TEST_F(ProcessesTest, NamesWindowsProgramsUnderWineByTheirCommandLine)
{
    auto proton = pc / "proton";
    std::filesystem::create_directories(proton / "drive_c/Windows");
    std::filesystem::create_directories(proton / "dosdevices");
    std::filesystem::create_directory_symlink(pc / "drive_c/Games", proton / "dosdevices/s:");
    std::filesystem::create_directory_symlink("Games/Foo", pc / "drive_c/Link");
    auto own_prefix = "WINEPREFIX=" + pc.string(), protons = "WINEPREFIX=" + proton.string();

    struct {
        std::string called, variable;
        Path folder;
        std::string name, path;
    } cases[] = {
        {"C:\\Games\\Foo\\Foo.exe", own_prefix, "/", "foo.exe", "C:\\Games\\Foo\\Foo.exe"},
        {pc / "drive_c/Games/Foo/Foo.exe", own_prefix, "/", "foo.exe", "C:\\Games\\Foo\\Foo.exe"},
        {"foo\\Foo.exe", own_prefix, pc / "drive_c/Games", "foo.exe", "C:\\Games\\Foo\\Foo.exe"},
        {"C:\\Link\\Foo.exe", own_prefix, "/", "foo.exe", "C:\\Games\\Foo\\Foo.exe"},
        {"S:\\Foo\\Foo.exe", protons, "/", "foo.exe", "C:\\Games\\Foo\\Foo.exe"}, // a drive of its own prefix
    };
    for (const auto& [called, variable, start, name, path] : cases) {
        auto process = run(pc / "wine64-preloader", called, {variable}, start);
        EXPECT_EQ(listed_name(process), name) << called;
        EXPECT_EQ(processes->image_path(process), path) << called;
    }
}

TEST_F(ProcessesTest, KnowsTheProgramsThatSystemsBringAlong)
{
    for (const auto* path : {"c:/Windows/notepad.exe", "Z:\\usr\\bin\\env",
                             "Z:\\home\\mira\\proton\\drive_c\\windows\\system32\\services.exe"})
        EXPECT_TRUE(processes->is_system_program(path)) << path;
    for (const auto* path :
         {"C:\\Windows Games\\a.exe", "D:\\usr\\bin\\a.exe", "Z:\\home\\drive_c\\Games\\a.exe", ""})
        EXPECT_FALSE(processes->is_system_program(path)) << path;
}

TEST_F(ProcessesTest, StartsProgramsThatGoOnWithoutIt)
{
    std::filesystem::copy_file("/usr/bin/sleep", pc / "drive_c/Games/Foo/foo.exe");
    EXPECT_TRUE(processes->start("c:\\games\\FOO\\foo.exe", {"60"}));
    auto list = processes->list();
    auto started = std::ranges::find_if(list, [&](const ProcessEntry& entry) {
        return processes->image_path(entry.pid) == "C:\\Games\\Foo\\foo.exe";
    });
    ASSERT_NE(started, list.end());
    EXPECT_NE(processes->parent(started->pid), processes->own());
    auto folder_link = std::filesystem::read_symlink("/proc/" + std::to_string(started->pid) + "/cwd");
    EXPECT_EQ(folder_link, pc / "drive_c/Games/Foo");
    processes->end(started->pid);

    EXPECT_EQ(processes->start("C:\\Games\\Foo\\gone.exe", {}).error().message(), "missing");
    ASSERT_TRUE(replace_file(pc / "drive_c/Games/Foo/text.exe", "no program"));
    EXPECT_EQ(processes->start("C:\\Games\\Foo\\text.exe", {}).error().message(), "failed");
    std::filesystem::permissions(pc / "drive_c/Games/Foo/text.exe", std::filesystem::perms::owner_all);
    EXPECT_EQ(processes->start("C:\\Games\\Foo\\text.exe", {}).error().message(), "failed");
}

}
