// Against real processes: /proc tells more than one would think of.
#include "platform/processes.h"

#include <algorithm>
#include <csignal>
#include <cstdlib>
#include <thread>

#include <fmt/format.h>
#include <gmock/gmock.h>
#include <linux/capability.h>
#include <spawn.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <unistd.h>

#include "base/files.h"
#include "platform/drives.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

// Root sees into every process; meanwhile this thread does not.
class WithoutPrivileges {
public:
    // Linux keeps capabilities per thread, so the object has to be made and destroyed on the
    // thread that is to do without them.
    WithoutPrivileges()
    {
        syscall(SYS_capget, &header_, before_);
        __user_cap_data_struct none[] = {before_[0], before_[1]};
        // Leaving the permitted set alone is what lets the destructor raise the effective set
        // again; a capability dropped from both could not be won back.
        none[0].effective = none[1].effective = 0;
        syscall(SYS_capset, &header_, none);
    }
    ~WithoutPrivileges() { syscall(SYS_capset, &header_, before_); }

private:
    __user_cap_header_struct header_ = {.version = _LINUX_CAPABILITY_VERSION_3, .pid = 0};
    __user_cap_data_struct before_[2];
};

class ProcessesTest : public testing::Test {
protected:
    ProcessesTest() { std::filesystem::create_directories(pc / "drive_c/Games/Foo"); }
    ~ProcessesTest() override
    {
        // SIGKILL also ends processes that have stopped themselves, and collecting them leaves no
        // zombies. For a grandchild that a test added, waitpid fails at once instead of waiting.
        for (auto child : children) {
            kill(child, SIGKILL);
            waitpid(child, nullptr, 0);
        }
    }

    // Runs a program that just waits, under a name of its own, with what its command line is to say.
    ProcessId run(const Path& program, std::string called, std::vector<std::string> variables = {},
                  const Path& folder = "/")
    {
        std::filesystem::create_directories(program.parent_path());
        // A copy of sleep gives the process a file name chosen by the test. Skipping an existing
        // copy lets a test run one program several times.
        std::filesystem::copy_file("/usr/bin/sleep", program, std::filesystem::copy_options::skip_existing);
        return spawn(program, {called, "60"}, called, std::move(variables), folder);
    }
    // Gives it when its command line holds the text.
    ProcessId spawn(const Path& program, std::vector<std::string> line, std::string_view told,
                    std::vector<std::string> variables = {}, const Path& folder = "/")
    {
        // posix_spawn takes arrays of pointers closed by a null pointer. These point into the
        // strings themselves, which have to stay unchanged until the call is over.
        auto pointers_to = [](std::vector<std::string>& texts) {
            std::vector<char*> pointers;
            for (auto& text : texts)
                pointers.push_back(text.data());
            pointers.push_back(nullptr);
            return pointers;
        };
        posix_spawn_file_actions_t actions;
        posix_spawn_file_actions_init(&actions);
        // The child changes folder before it executes, so a relative program is looked up from
        // there, and /proc shows the folder as its working directory.
        posix_spawn_file_actions_addchdir_np(&actions, folder.c_str());
        pid_t child = 0;
        EXPECT_EQ(posix_spawn(&child, program.c_str(), &actions, nullptr, pointers_to(line).data(),
                              pointers_to(variables).data()),
                  0);
        posix_spawn_file_actions_destroy(&actions);
        children.push_back(child);
        // The call returns before the new program's command line and environment can be read.
        auto file = Path("/proc") / std::to_string(child) / "cmdline";
        // Where a program replaces itself by another, as setpriv does by sleep, this waits for the
        // one whose command line starts with told. Nothing else ends the loop, so told has to be
        // text that does appear there.
        while (child && !read_file(file).value_or("").starts_with(told))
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
    // /proc gives paths with symbolic links resolved, so pc has to be resolved too, or a temporary
    // folder behind a link would not match.
    Path pc = std::filesystem::canonical(folder.path());
    std::shared_ptr<Processes> processes = linux_processes(pc, linux_drives(pc));
    std::vector<pid_t> children;
};

}

TEST_F(ProcessesTest, NamesProgramsByTheirFilesAlsoWhenThoseAreGone)
{
    // At 22 characters the name exceeds the 15 that Linux keeps as a process's short name, and the
    // first argument says something else, so the file has to supply it.
    auto program = pc / "drive_c/Games/Foo/A Rather Long Name.exe";
    auto process = run(program, "something else");
    EXPECT_EQ(listed_name(process), "a rather long name.exe");
    EXPECT_EQ(processes->image_path(process), "C:\\Games\\Foo\\A Rather Long Name.exe");
    EXPECT_EQ(processes->parent(process), processes->own());

    std::filesystem::remove(program); // as an update does
    // The link in /proc now ends in " (deleted)", which must show up neither in the name nor in
    // the path.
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
    // Waiting for the end keeps the checks from racing with the kill, and with WNOWAIT the zombie
    // keeps its entry in /proc until the destructor collects it.
    waitid(P_PID, process, &ended, WEXITED | WNOWAIT); // it stays uncollected
    (void)listed_name(process); // one that has run for a while is looked at every other time
    EXPECT_EQ(listed_name(process), std::nullopt);
    EXPECT_EQ(processes->image_path(process), std::nullopt);
}

TEST_F(ProcessesTest, NamesWindowsProgramsUnderWineByTheirCommandLine)
{
    auto proton = pc / "proton";
    std::filesystem::create_directories(proton / "drive_c/Windows");
    std::filesystem::create_directories(proton / "dosdevices");
    // Inside this prefix S: is the Games folder of pc, so S:\Foo\Foo.exe has to come back as
    // C:\Games\Foo\Foo.exe, in the drives of pc.
    std::filesystem::create_directory_symlink(pc / "drive_c/Games", proton / "dosdevices/s:");
    std::filesystem::create_directory_symlink("Games/Foo", pc / "drive_c/Link");
    auto own_prefix = "WINEPREFIX=" + pc.string(), protons = "WINEPREFIX=" + proton.string();

    // The folder Games/Foo exists but holds no Foo.exe, so the paths have to be worked out without
    // the file itself. The third case also needs the working folder and a match of foo with Foo.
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

TEST_F(ProcessesTest, NamesScriptsAndAppImagesByTheirFiles)
{
    auto script = pc / "drive_c/Games/Foo/start.sh";
    // Linux runs this as /bin/sh -e, then the script's path, then now, so the script is not simply
    // the second word. The shell stops itself to stay in place while it is looked at.
    ASSERT_TRUE(replace_file(script, "#!/bin/sh -e\nkill -STOP $$\n"));
    std::filesystem::permissions(script, std::filesystem::perms::owner_all);
    for (const auto& [named, folder] : {std::pair(script, Path("/")), {"./start.sh", script.parent_path()}}) {
        auto process = spawn(named, {"", "now"}, "/bin/sh", {}, folder);
        EXPECT_EQ(listed_name(process), "start.sh");
        EXPECT_EQ(processes->image_path(process), "C:\\Games\\Foo\\start.sh");
    }
    // After -c the word start.sh is merely $0 of the command, not a file being run.
    auto command = spawn("/bin/sh", {"sh", "-c", "kill -STOP $$", "start.sh"}, "sh");
    EXPECT_NE(listed_name(command), "start.sh");

    auto content = pc / ".mount_Bar4x7";
    std::vector variables = {"APPIMAGE=" + (pc / "drive_c/Games/Bar.AppImage").string(),
                             "APPDIR=" + content.string()};
    EXPECT_EQ(processes->image_path(run(content / "usr/bin/bar", "bar", variables)),
              "C:\\Games\\Bar.AppImage");
    // A program started from an AppImage inherits both variables. This one lies outside APPDIR, so
    // it keeps its own path.
    EXPECT_EQ(processes->image_path(run(pc / "drive_c/browser", "browser", variables)), "C:\\browser");
}

// As Steam's Flatpak does, whose sandbox has a folder of its own as the home.
TEST_F(ProcessesTest, FindsTheFilesOfProgramsInASandbox)
{
    auto steam = pc / "drive_c/steam", home = pc / "home";
    for (const auto& folder : {home, steam / "pfx/dosdevices", steam / "pfx/drive_c", steam / "game"})
        std::filesystem::create_directories(folder);
    std::filesystem::create_directory_symlink("../drive_c", steam / "pfx/dosdevices/c:");
    std::filesystem::create_directory_symlink(home / "game", steam / "pfx/dosdevices/s:");
    std::filesystem::create_directory_symlink("/", steam / "pfx/dosdevices/z:");
    for (const auto* program : {"game/foo", "wine64-preloader"})
        std::filesystem::copy_file("/usr/bin/sleep", steam / program);

    // Inside, home shows the content of steam, so home/game/foo there is steam/game/foo outside
    // and has to come back as C:\steam\game\foo.
    auto show_home = fmt::format("mount --bind {} {}", steam.string(), home.string());
    // Mounting needs privileges: root has them, others become root within a user namespace of
    // their own.
    const auto* unshare = geteuid() == 0 ? "unshare --mount" : "unshare --mount --map-root-user";
    if (std::system(fmt::format("{} {}", unshare, show_home).c_str()) != 0)
        GTEST_SKIP() << "no sandbox can be made here";
    const struct {
        std::string program, called, path;
    } cases[] = {
        {"game/foo", "foo", "C:\\steam\\game\\foo"},
        {"wine64-preloader", home / "game/foo.exe", "C:\\steam\\game\\foo.exe"},
        {"wine64-preloader", "Z:" + (home / "game/foo.exe").string(), "C:\\steam\\game\\foo.exe"},
        {"wine64-preloader", "S:\\foo.exe", "C:\\steam\\game\\foo.exe"},
        {"wine64-preloader", "C:\\foo.exe", "C:\\steam\\pfx\\drive_c\\foo.exe"},
    };
    for (const auto& [program, called, path] : cases) {
        // Each step uses exec, so the process number stays the one spawn returned while bash,
        // unshare and bash again give way to sleep. The inner command travels as $0 of the outer
        // bash, which spares a layer of quoting.
        auto inside = fmt::format("{} && exec -a '{}' {} 60", show_home, called, (home / program).string());
        auto process =
            spawn("/bin/bash", {"bash", "-c", fmt::format("exec {} bash -c \"$0\"", unshare), inside}, called,
                  {"WINEPREFIX=" + (home / "pfx").string(), "PATH=/usr/bin:/bin"});
        EXPECT_EQ(processes->image_path(process), path) << called;
    }
}

TEST_F(ProcessesTest, KnowsOnlyThisUsers)
{
    if (geteuid() != 0)
        GTEST_SKIP() << "only root starts programs for others";
    // setpriv changes the user before it executes sleep, so once sleep shows in the command line
    // the process belongs to the other user.
    auto others = spawn("/usr/bin/setpriv", {"setpriv", "--reuid=65534", "--clear-groups", "sleep", "60"},
                        "sleep", {"PATH=/usr/bin:/bin"});
    auto own = run(pc / "game.exe", "game.exe");
    EXPECT_EQ(listed_name(others), std::nullopt);
    EXPECT_EQ(listed_name(own), "game.exe");
}

TEST_F(ProcessesTest, KnowsWhoseWindowsHoldThoseOfOthers)
{
    auto wine = pc / "wine64-preloader", scope = pc / "gamescope";
    for (const auto& program : {wine, scope})
        std::filesystem::copy_file("/bin/bash", program);
    auto run_in = [&](const Path& prefix, std::string called, std::string more = "") {
        // Behind the command, more becomes its $0; it has no effect there but shows in the command
        // line, as /desktop does for explorer.exe.
        return spawn(wine, {called, "-c", "kill -STOP $$", more}, called, {"WINEPREFIX=" + prefix.string()});
    };
    auto desktop = run_in(pc, "C:\\windows\\explorer.exe", "/desktop=Game,800x600");
    auto inside = run_in(pc, "C:\\foo.exe"), elsewhere = run_in(pc / "proton", "C:\\foo.exe");
    EXPECT_TRUE(processes->shows(desktop, inside));
    EXPECT_FALSE(processes->shows(desktop, elsewhere));
    EXPECT_FALSE(processes->shows(run_in(pc, "C:\\windows\\explorer.exe"), inside));

    for (bool is_open : {true, false}) {
        std::optional<WithoutPrivileges> like_anybody;
        if (!is_open) { // as a program is that may take the processor first, or one that cannot be read
            // Linux hides the /proc links of a program that its user may execute but not read,
            // except from privileged readers; therefore root has to give up its capabilities as
            // well.
            std::filesystem::permissions(scope, std::filesystem::perms::owner_exec);
            like_anybody.emplace();
        }
        // $BASHPID is the subshell's number, where $$ would stop the outer shell. The closing :
        // keeps that shell in place as the parent, waiting for the subshell.
        auto around = spawn(scope, {"gamescope", "-c", "(kill -STOP $BASHPID); :"}, "gamescope");
        ASSERT_EQ(processes->image_path(around).has_value(), is_open);
        std::optional<ProcessId> game;
        // The subshell may appear later than its parent's command line, so lists are taken until
        // it is found. It joins children because killing the parent does not end it.
        while (!game)
            for (const auto& process : processes->list())
                if (processes->parent(process.pid) == around)
                    children.push_back(static_cast<pid_t>(*(game = process.pid)));
        EXPECT_TRUE(processes->shows(around, *game));
        EXPECT_FALSE(processes->shows(around, inside));
    }
}

TEST_F(ProcessesTest, KnowsTheProgramsThatSystemsBringAlong)
{
    for (const auto* path : {"c:/Windows/notepad.exe", "Z:\\usr\\bin\\env",
                             "Z:\\home\\mira\\proton\\drive_c\\windows\\system32\\services.exe",
                             "Z:\\var\\lib\\flatpak\\runtime\\org.platform\\files\\bin\\bash"})
        EXPECT_TRUE(processes->is_system_program(path)) << path;
    // Near misses: a folder name that merely begins with Windows, usr\bin on another drive than
    // Z:, a drive_c without windows behind it, and an empty path.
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
    // The program has another parent and was not added to children, so the destructor would not
    // end it.
    processes->end(started->pid);

    EXPECT_EQ(processes->start("C:\\Games\\Foo\\gone.exe", {}).error().message(), "missing");
    ASSERT_TRUE(replace_file(pc / "drive_c/Games/Foo/text.exe", "no program"));
    EXPECT_EQ(processes->start("C:\\Games\\Foo\\text.exe", {}).error().message(), "failed");
    std::filesystem::permissions(pc / "drive_c/Games/Foo/text.exe", std::filesystem::perms::owner_all);
    EXPECT_EQ(processes->start("C:\\Games\\Foo\\text.exe", {}).error().message(), "failed");
}

}
