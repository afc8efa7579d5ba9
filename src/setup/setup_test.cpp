/*
 * Tests the launch modes, installing and removing, and the updates, against the real Linux
 * services in a temporary home. Installing sets up that home and compares lists of its files
 * before and after a step. Updating adds a signing key, a manual clock and a fake service, so that
 * a test can offer a build and look at the state that a check leaves.
 */
#include <fstream>

#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "base/text.h"
#include "core/app_state.h"
#include "platform/folders.h"
#include "platform/installation.h"
#include "platform/linux/installation.h"
#include "platform/linux/services.h"
#include "platform/secret_store.h"
#include "setup/installer.h"
#include "setup/launch_mode.h"
#include "setup/updates.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;
using testing::HasSubstr;
using testing::Optional;

void ignore(const SetupProgress&) {}

// The real system, in a home of its own.
class Installing : public testing::Test {
protected:
    // The environment comes first because the folders are worked out from it, and the secret store
    // and the installation are then built on those folders. The XDG variables are cleared so that
    // the caller's own folders are not used in place of this home.
    Installing()
    {
        setenv("HOME", home.path().c_str(), 1);
        for (const auto* name : {"XDG_CONFIG_HOME", "XDG_DATA_HOME", "PEXLO_AUTOSTART"})
            unsetenv(name);
        setenv("DBUS_SESSION_BUS_ADDRESS", "disabled:", 1);
        system.folders = linux_folders();
        data = system.folders->data();
        system.secrets = linux_secret_store(data);
        system.installation = linux_installation(*system.folders, linux_children());
    }

    // Relative names in a command, such as key.pub or build, lie in the temporary home. True means
    // exit status 0; what the command writes to stderr still shows in the test log.
    bool run(const std::string& command)
    {
        return std::system(("cd '" + home.path().string() + "' && " + command + " >/dev/null").c_str()) == 0;
    }

    // Without the program's data.
    std::set<Path> files() const
    {
        // Folders and symlinks are listed as well as files, so a folder left empty also makes two
        // lists differ.
        std::set<Path> found;
        for (const auto& each : fs::recursive_directory_iterator(home.path()))
            if (!each.path().string().starts_with(data.string()))
                found.insert(each.path());
        return found;
    }

    bool starts_with_the_pc() const
    {
        // Reads the stored setting itself. Nothing is checked on the way, so the database and its
        // "settings" entry must exist before this is called.
        return from_json<Settings>(*(*Store::open(data / "pexlo.db"))->kv_get("settings"))->launchAtStartup;
    }

    TemporaryFolder home;
    Platform system;
    Path data;
};

// Updates are signed by the minisign tool; the shell stands in for a program whose libraries are there.
class Updating : public Installing {
protected:
    Updating()
    {
        // Two key pairs without a password. The program is told of the first, so whatever is
        // signed with `other` has a well-formed signature from the wrong key.
        EXPECT_TRUE(run("minisign -G -W -p key.pub -s key") && run("minisign -G -W -p other.pub -s other"));
        setenv("PEXLO_UPDATE_KEY", read_file(home / "key.pub")->c_str(), 1);
        core.app = std::make_shared<AppState>();
        // Updates listens to core.app from its constructor, so the AppState has to be there first.
        make_updates(core);
    }

    json offer(const std::string& content, const std::string& key = "key")
    {
        // Signs the content and serves it as the build. `key` is pasted into the command, so "key
        // -t timestamp:200" also sets the signature's trusted comment, from which the signing time
        // is read.
        EXPECT_TRUE(replace_file(home / "build", content));
        EXPECT_TRUE(run("minisign -S -m build -s " + key));
        service->answer("GET /build", content);
        return {{"version", "0.100.0"},
                {"url", core.api->origin() + "/api/v1/desktop/build"},
                {"signature", base64_encode(*read_file(home / "build.minisig"))}};
    }

    UpdateState check(const json& latest)
    {
        // check() runs on this thread, so the state is final when it returns.
        service->answer("GET /updates/latest.json", write_json(latest));
        core.updates->check();
        return core.app->update.copy();
    }

    void expect_refused(const json& latest, const std::string& reason)
    {
        // A refusal has to show its reason, leave no folder behind and give install() nothing to
        // start. The folder can vanish here because no installed.minisig lies in it.
        auto state = check(latest);
        EXPECT_EQ(state.state, UpdatePhase::Error) << reason;
        EXPECT_THAT(state.message, Optional(HasSubstr(reason)));
        EXPECT_FALSE(fs::exists(data / "updates")) << reason;
        EXPECT_EQ(core.updates->install().error().text(), "said:There is no update to install.");
    }

    // A real program linked to the C library, so that looking up its libraries succeeds; the test
    // of a foreign build alters that library's name.
    const std::string program = *read_file("/bin/sh");
    FakeShell shell;
    std::shared_ptr<ManualClock> clock = std::make_shared<ManualClock>();
    // Members are built in the order of declaration, so the shell and the clock stand above the
    // core that takes them, and the fake service below it.
    Core core{shell, system, clock, "0.36.2", data};
    std::shared_ptr<FakeHttp> service = make_fake_api(core);
};

}

TEST(LaunchModes, FollowTheCommandLineAndThePlace)
{
    using enum LaunchMode::Kind;
    // The third case has both removal switches, and the one with a folder wins. The fourth lacks
    // the folder, so it is an ordinary start. In the last, the two forwarded arguments that merely
    // resemble the dropped ones are kept.
    const std::pair<std::vector<std::string>, LaunchMode> cases[] = {
        {{"pexlo", "--background"}, {.kind = Normal}},
        {{"pexlo", "--UNINSTALL", "--Quiet"}, {.kind = Uninstall, .quiet = true}},
        {{"pexlo", "--uninstall", "--uninstall-run", "/a b"}, {.kind = UninstallRun, .folder = "/a b"}},
        {{"pexlo", "--uninstall-run"}, {.kind = Normal}},
        {{"pexlo", "/update"}, {.kind = Setup, .update = true}},
        {{"pexlo", "/UPDATE", "/R", "/ARGS", "--Background", "--background=1", "--QUIT", "-quit"},
         {.kind = Setup, .update = true, .restart = true, .arguments = {"--background=1", "-quit"}}},
    };
    for (const auto& [arguments, mode] : cases)
        EXPECT_TRUE(parse_launch_mode(arguments, true) == mode) << testing::PrintToString(arguments);
    EXPECT_EQ(parse_launch_mode({"pexlo"}, false).kind, Setup);
}

// Installs into an awkward folder, adds data of both sorts, then removes with Wipe and compares
// the home with what it was. The handler list and the icons folder exist beforehand, so removal
// must restore the one to the letter and leave the other.
TEST_F(Installing, RemovingTakesWhatWasWrittenAndNothingElse)
{
    auto list = home / ".config/mimeapps.list";
    std::string handlers = "[Added Associations]\ntext/plain=edit.desktop;\n";
    ASSERT_TRUE(replace_file(list, handlers));
    fs::create_directories(home / ".local/share/icons");
    auto before = files();

    // Space, dollar, percent, quote and backslash all have a meaning in the command line of a
    // desktop entry, so this name shows whether they are escaped.
    auto folder = home / "My $games/100% \"Pex\\lo\"";
    auto program = run_install(system, {folder.string(), true, true}, "icon", ignore);
    ASSERT_TRUE(program) << program.error().message();
    EXPECT_TRUE(is_installed_copy(*program));
    EXPECT_EQ(fs::status(*program).permissions(), fs::perms(0755));
    EXPECT_EQ(system.installation->existing_folder(), folder);
    EXPECT_TRUE(run("desktop-file-validate Desktop/* .config/autostart/* .local/share/applications/*"));
    EXPECT_THAT(read_file(list), Optional(HasSubstr("[Default Applications]\nx-scheme-handler/pexlo=")));

    const char* kept[] = {"module-data/vault/vault.pxvt", "module-data/shop/game/save"};
    const char* wiped[] = {"pexlo.db", "notes.log", "modules/installed.json", "page/Cookies"};
    // wiped[0], pexlo.db, is left out because the installation has already made it.
    for (const auto* name : {kept[0], kept[1], wiped[1], wiped[2], wiped[3]})
        ASSERT_TRUE(replace_file(data / name, "x"));
    for (const auto* name : {"device-token", "message-keys"})
        ASSERT_TRUE(system.secrets->write(name, Secret::copy_of("secret")));

    // The refusal has to come before the wipe, or a wrong folder would still cost the user the
    // data.
    EXPECT_FALSE(run_uninstall(system, home.path(), History::Wipe, ignore)) << "it has no marker";
    EXPECT_TRUE(fs::exists(data / "pexlo.db"));
    ASSERT_TRUE(run_uninstall(system, folder, History::Wipe, ignore));
    EXPECT_EQ(files(), before);
    EXPECT_EQ(read_file(list), handlers);
    for (const auto* name : kept)
        EXPECT_TRUE(fs::exists(data / name)) << name;
    for (const auto* name : wiped)
        EXPECT_FALSE(fs::exists(data / name)) << name;
    EXPECT_FALSE(system.secrets->read("device-token")->has_value());
    EXPECT_TRUE(system.secrets->read("message-keys")->has_value());
}

// Installs with both choices off, then updates over an old program. The list of files must not
// change, so the update may not add a shortcut or an autostart entry.
TEST_F(Installing, AnUpdateKeepsTheChoicesAndRemovingAStrangersFile)
{
    auto folder = home / "here";
    ASSERT_TRUE(run_install(system, {folder.string(), false, false}, "icon", ignore));
    ASSERT_TRUE(replace_file(folder / "notes.txt", "mine"));
    ASSERT_TRUE(replace_file(folder / "pexlo", "the old version"));
    auto before = files();
    ASSERT_TRUE(run_update(system, "icon", ignore));
    // What gets installed is the running program, which here is the test itself.
    EXPECT_TRUE(read_file(folder / "pexlo") == read_file("/proc/self/exe"));
    EXPECT_EQ(files(), before);
    EXPECT_FALSE(starts_with_the_pc());

    // An installed program does not lie in a temporary folder of its own, so this call must leave
    // it alone.
    delete_uninstall_copy(folder / "pexlo");
    EXPECT_TRUE(fs::exists(folder / "pexlo"));
    ASSERT_TRUE(run_uninstall(system, folder, History::Keep, ignore));
    EXPECT_FALSE(fs::exists(folder / "pexlo"));
    // The stranger's file survives, and so does the folder around it.
    EXPECT_EQ(read_file(folder / "notes.txt"), "mine");
    EXPECT_TRUE(fs::exists(data / "pexlo.db"));
}

TEST_F(Installing, AFolderThatWillNotDoLeavesNothingBehind)
{
    ASSERT_TRUE(replace_file(home / "file", ""));
    auto before = files();
    // A relative path, a line break in the name and a folder beneath a plain file. All three must
    // fail without leaving a half-made folder or a shortcut.
    for (std::string folder : {Path("relative"), home / "two\nlines", home / "file/below"})
        EXPECT_FALSE(run_install(system, {folder, true, true}, "icon", ignore)) << folder;
    EXPECT_EQ(files(), before);
}

TEST_F(Installing, WhatCannotBeEnteredInTheMenuIsTakenBack)
{
    auto icons = home / ".local/share/icons";
    fs::create_directories(icons);
    auto before = files();
    // Writes to /dev/full fail with "no space left". The link sits where the icon's temporary file
    // goes, so the installation fails at the menu entry and must undo its earlier steps. The list
    // was taken before the link was made, so the link has to go too.
    fs::create_symlink("/dev/full", icons / "net.pexlo.desktop.png.tmp");
    EXPECT_THAT(run_install(system, {}, "icon", ignore).error().message(), HasSubstr("disk is full"));
    EXPECT_EQ(files(), before);
}

// Two ways for a folder to be taken: a file named like the program but not installed by setup, and
// another setup at work in it.
TEST_F(Installing, KeepsOutOfAFolderThatIsTaken)
{
    auto folder = home / "here";
    const SetupOptions options{.dir = folder.string()};
    ASSERT_TRUE(replace_file(folder / "pexlo", "a stranger's"));
    EXPECT_THAT(run_install(system, options, "icon", ignore).error().message(), HasSubstr("Another file"));
    EXPECT_EQ(read_file(folder / "pexlo"), "a stranger's");
    fs::remove(folder / "pexlo");

    // Stands for a second setup: the folder counts as entered until the returned value is reset.
    // Removal honours the same hold as installing does.
    auto other_setup = system.installation->enter(folder);
    EXPECT_THAT(run_install(system, options, "icon", ignore).error().message(), HasSubstr("just being"));
    other_setup.reset();
    ASSERT_TRUE(run_install(system, options, "icon", ignore));
    other_setup = system.installation->enter(folder);
    EXPECT_THAT(run_uninstall(system, folder, History::Wipe, ignore).error().message(),
                HasSubstr("just being"));
}

TEST_F(Installing, WhoeverStillHasTheProgramIsStillSignedIn)
{
    auto program = run_install(system, {}, "icon", ignore).value();
    ASSERT_TRUE(system.secrets->write("device-token", Secret::copy_of("secret")));
    fs::remove(program);
    // A folder with something in it now stands where the program was, and a plain remove fails on
    // that. The sign-in and the data must outlast the failed removal, so they may go only after
    // the program has gone.
    fs::create_directories(program / "what does not go");
    EXPECT_FALSE(run_uninstall(system, program.parent_path(), History::Wipe, ignore));
    EXPECT_TRUE(system.secrets->read("device-token")->has_value());
    EXPECT_TRUE(fs::exists(data / "pexlo.db"));

    // With the obstacle away the same call succeeds, so a failed removal can be repeated.
    fs::remove_all(program);
    ASSERT_TRUE(run_uninstall(system, program.parent_path(), History::Wipe, ignore));
    EXPECT_FALSE(fs::exists(data / "pexlo.db"));
}

TEST_F(Installing, AFullDiskLeavesTheOldVersionWhole)
{
    auto program = run_install(system, {}, "icon", ignore);
    ASSERT_TRUE(program);
    ASSERT_TRUE(replace_file(*program, "the old version"));
    // Each name in turn leads to /dev/full, so the update runs out of room at two different files.
    // After both failures the old program must be unchanged and still count as installed.
    for (const auto* last_straw : {"pexlo.tmp", ".installed.tmp"}) {
        fs::create_symlink("/dev/full", program->parent_path() / last_straw);
        EXPECT_THAT(run_update(system, "icon", ignore).error().message(), HasSubstr("disk is full"));
        EXPECT_TRUE(read_file(*program) == "the old version") << last_straw;
        EXPECT_TRUE(is_installed_copy(*program)) << last_straw;
    }
}

TEST_F(Updating, OnlyAHigherVersionIsFetchedAndOnlyOnce)
{
    auto latest = offer(program);
    // Neither is higher than the running 0.36.2. The parts compare as numbers: 9 is below 36
    // although "9" sorts after "3" as text, and 100 in the real offer is above it.
    for (const auto* version : {"0.36.2", "0.9.99"}) {
        auto other = latest;
        other["version"] = version;
        EXPECT_EQ(check(other).state, UpdatePhase::Idle) << version;
    }
    service->take_all();
    EXPECT_EQ(check(latest).state, UpdatePhase::Ready);
    EXPECT_EQ(check(latest).state, UpdatePhase::Ready);
    // The first check asks for latest.json and the build, the second for latest.json alone, which
    // makes three.
    EXPECT_EQ(service->take_all().size(), 3u);
    EXPECT_EQ(fs::status(data / "updates").permissions(), fs::perms::owner_all);
}

TEST_F(Updating, WhatCannotBeTrustedOrRunIsNeverReady)
{
    expect_refused(offer(program, "other"), "signature");
    // Signed with the right key, so the refusal comes from the later look at the libraries.
    expect_refused(offer("#!/bin/sh\n"), "libraries");
    auto foreign = program;
    // The new name also has nine characters, so nothing else in the binary moves and the missing
    // library is the one thing wrong.
    foreign.replace(foreign.find("libc.so.6"), 9, "libQ.so.6");
    expect_refused(offer(foreign), "libraries");
    // The version becomes part of a file name, so one with a path in it must be refused before it
    // is used.
    expect_refused({{"version", "../1"}, {"url", ""}, {"signature", ""}}, "did not understand");
    expect_refused(json::array({1}), "did not understand");

    auto latest = offer(program);
    // The signature covers the whole build, and the service now sends one byte less.
    service->answer("GET /build", program.substr(0, program.size() - 1));
    expect_refused(latest, "signature");
    latest["url"] = "http://pexlo.example/build";
    expect_refused(latest, "secure connection");
}

TEST_F(Updating, AFileThatChangedAfterItWasReadyIsNotStarted)
{
    ASSERT_EQ(check(offer(program)).state, UpdatePhase::Ready);
    // The file is changed between the check and install(), which therefore has to verify it again.
    // The unset exit code shows that the program did not end to hand over.
    std::ofstream(data / "updates/pexlo-0.100.0", std::ios::app) << "more";
    EXPECT_THAT(core.updates->install().error().message(), HasSubstr("signature"));
    EXPECT_EQ(core.app->update.copy().state, UpdatePhase::Error);
    EXPECT_FALSE(shell.exit_code);
}

TEST_F(Updating, WhatWasReadyIsReadyAtTheNextStartToo)
{
    auto latest = offer(program);
    ASSERT_EQ(check(latest).state, UpdatePhase::Ready);
    // A second core on the same data folder plays the next start. It remembers no offer but finds
    // the file, so latest.json is its single request.
    Core next{shell, system, clock, "0.36.2", data};
    auto its_service = make_fake_api(next);
    its_service->answer("GET /updates/latest.json", write_json(latest));
    next.app = std::make_shared<AppState>();
    make_updates(next);
    next.updates->check();
    EXPECT_EQ(next.app->update.copy().state, UpdatePhase::Ready);
    EXPECT_EQ(its_service->take_all().size(), 1u);
}

TEST_F(Updating, NeitherAnOlderSignatureNorTheRunningProgramIsAnUpdate)
{
    auto former = offer(program, "key -t timestamp:200");
    // Plays the signature of the last installed update, with time 200. An offer from 199 is older,
    // and so is one whose comment has no time, while the equal time of `former` passes. The failed
    // checks in between must leave this file in place.
    ASSERT_TRUE(replace_file(data / "updates/installed.minisig", *read_file(home / "build.minisig")));
    EXPECT_THAT(check(offer(program, "key -t timestamp:199")).message, Optional(HasSubstr("older")));
    EXPECT_THAT(check(offer(program, "key -t 'no time'")).message, Optional(HasSubstr("older")));
    EXPECT_EQ(check(former).state, UpdatePhase::Ready);
    // The number 0.100.0 is higher, but the signature fits the program that is running, so there
    // is nothing to fetch.
    EXPECT_EQ(check(offer(*read_file("/proc/self/exe"))).state, UpdatePhase::Idle);
}

TEST_F(Updating, LooksAfterTwentySecondsAndThenEveryTwentyMinutes)
{
    service->answer("GET /updates/latest.json", "", 204);
    begin_updates(core);
    // Time may move only once the updates thread sleeps, or its wait would begin after the step
    // and end too late. The same holds after each advance below.
    clock->await_sleepers(1);
    // 19 and 1 seconds make up the first wait of 20 seconds, 19 and 1 minutes the next of 20
    // minutes. The steps just short of the mark must bring no request.
    const std::pair<Seconds, std::size_t> steps[] = {
        {Seconds(19), 0}, {Seconds(1), 1}, {Minutes(19), 0}, {Minutes(1), 1}};
    for (auto [time, checks] : steps) {
        clock->advance(time);
        clock->await_sleepers(1);
        EXPECT_EQ(service->take_all().size(), checks);
    }
    EXPECT_EQ(core.app->update.copy().state, UpdatePhase::Idle);
}

}
