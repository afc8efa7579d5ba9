// A PC made of plain values, for tests: set the fields, run the feature, look at the fields.
#pragma once

#include <algorithm>
#include <atomic>
#include <map>
#include <set>

#include "base/guarded.h"
#include "base/text.h"
#include "platform/autostart.h"
#include "platform/desktop.h"
#include "platform/dialogs.h"
#include "platform/drives.h"
#include "platform/folders.h"
#include "platform/network.h"
#include "platform/opener.h"
#include "platform/platform.h"
#include "platform/processes.h"
#include "platform/program_file.h"
#include "platform/registry.h"
#include "platform/secret_store.h"
#include "platform/system_facts.h"

namespace pexlo {

// All folders lie below one that is gone after the test.
class FakeFolders final : public Folders {
public:
    // These getters only put paths together; a test that needs one of the folders to exist makes
    // it.
    Path data() const override { return root / "data"; }
    Path home() const override { return root / "home"; }
    Path downloads() const override { return root / "home" / "Downloads"; }
    Path videos() const override { return root / "home" / "Videos"; }
    Path screenshots() const override { return root / "home" / "Pictures" / "Screenshots"; }
    Path runtime() const override { return root / "runtime"; }

    TemporaryFolder root;
};

// Windows paths lie below one folder, each drive in a folder named by its letter: "C:\Games" is ROOT/c/Games.
class FakeDrives final : public Drives {
public:
    // Looks at nothing on disk: "C:\Games\A.txt" becomes ROOT/c/Games/A.txt, with only the drive
    // letter put in lower case.
    std::optional<Path> to_native(std::string_view path) const override
    {
        // A path without a drive, such as "\Games", has no place here, while a drive that fixed()
        // leaves out is accepted.
        if (path.size() < 2 || path[1] != ':')
            return std::nullopt;
        // Skips "C:\"; the min() is for a bare "C:", where substr(3) would throw, and gives an
        // empty rest.
        auto rest = std::string(path.substr(std::min<std::size_t>(3, path.size())));
        std::ranges::replace(rest, '\\', '/');
        return root.path() / ascii_lower(path.substr(0, 1)) / rest;
    }
    std::optional<PcPath> to_windows(const Path& path) const override
    {
        // Compares the texts of the paths, so links are not followed. For a path outside ROOT the
        // result starts with "..", and it is empty where no relation can be made.
        auto inside = path.lexically_relative(root.path()).string();
        if (inside.empty() || inside.starts_with(".."))
            return std::nullopt;
        // ROOT/c/Games leaves "c/Games": 'c' becomes 'C', and index 2 onwards is "Games". ROOT/c
        // leaves just "c", which gives the drive itself.
        return join(std::string{static_cast<char>(inside[0] - 'a' + 'A'), ':', '\\'},
                    inside.size() > 2 ? inside.substr(2) : "");
    }
    std::vector<PcPath> fixed() const override { return {"C:\\"}; }

    TemporaryFolder root;
};

// Keeps the registry as one sorted map from full value paths to texts. Keys are not stored by
// themselves: one exists when some value lies below it. The lookups lower the case of the question
// alone, so an entry put in with capitals is not found.
class FakeRegistry final : public Registry {
public:
    bool has_key(Root, std::string_view key) const override
    {
        auto prefix = ascii_lower(key) + "\\";
        // Paths with this prefix stand together in the map, so the first one not less than it
        // decides. The backslash keeps "a\bc\x" from counting for the key "a\b".
        auto found = texts.lower_bound(prefix);
        return found != texts.end() && found->first.starts_with(prefix);
    }
    std::optional<std::string> text(Root, std::string_view key, std::string_view name) const override
    {
        auto found = texts.find(ascii_lower(key) + "\\" + ascii_lower(name));
        return found == texts.end() ? std::nullopt : std::optional(found->second);
    }
    std::optional<std::uint32_t> number(Root root, std::string_view key, std::string_view name) const override
    {
        auto digits = text(root, key, name);
        // Numbers are stored as decimal text, "1" for 1; stoul() throws on text that does not
        // begin with a number.
        return digits ? std::optional<std::uint32_t>(std::stoul(*digits)) : std::nullopt;
    }
    std::vector<std::string> subkeys(Root, std::string_view key) const override
    {
        std::set<std::string> names;
        auto prefix = ascii_lower(key) + "\\";
        // A further backslash after the prefix means a subkey: for "soft", "soft\app\path" gives
        // "app", while "soft\path" is a value of the key itself. The set joins repeated names and
        // sorts them.
        for (const auto& [path, value] : texts)
            if (path.starts_with(prefix) && path.find('\\', prefix.size()) != path.npos)
                names.insert(path.substr(prefix.size(), path.find('\\', prefix.size()) - prefix.size()));
        return {names.begin(), names.end()};
    }

    std::map<std::string, std::string> texts; // lower-case "key\name" to value, for both roots
};

// Plays the process table from fields that are filled separately: add() sets running, paths and
// parents, and the test sets the others by hand. What is to be started or ended is written down,
// and no real process is touched.
class FakeProcesses final : public Processes {
public:
    std::vector<ProcessEntry> list() override { return running; }
    std::optional<PcPath> image_path(ProcessId process) override
    {
        auto found = paths.find(process);
        return found == paths.end() ? std::nullopt : std::optional(found->second);
    }
    std::optional<ProcessId> parent(ProcessId process) override
    {
        auto found = parents.find(process);
        return found == parents.end() ? std::nullopt : std::optional(found->second);
    }
    std::optional<PcPath> started_as(ProcessId process) override
    {
        auto found = started_from.find(process);
        return found == started_from.end() ? std::nullopt : std::optional(found->second);
    }
    bool shows(ProcessId host, ProcessId process) override
    {
        // hosts leads from the shown process to its host, so a process has at most one.
        auto found = hosts.find(process);
        return found != hosts.end() && found->second == host;
    }
    ProcessId own() const override { return 1; }
    Offered offered(std::string_view path) override
    {
        // The path has to match exactly; one that the test did not list counts as No.
        auto found = menu.find(path);
        return found == menu.end() ? Offered::No : found->second;
    }
    bool is_system_program(std::string_view path) const override
    {
        auto place = normalize_dir(path);
        return place.contains("\\windows\\") || place.starts_with("z:\\usr\\");
    }
    Result<> start(std::string_view program, const std::vector<std::string>& arguments,
                   std::string_view) override
    {
        // Joined with single spaces and no quotes: "a.exe" with "-n" and "b c" is noted as "a.exe
        // -n b c". The last parameter leaves no trace.
        std::string line(program);
        for (const auto& argument : arguments)
            line += " " + argument;
        started.push_back(std::move(line));
        return {};
    }
    // Only a note: unlike end(), this leaves the program in running.
    void ask_to_end(ProcessId process) override { asked_to_end.push_back(process); }
    void end(ProcessId process) override
    {
        ended.push_back(process);
        // paths and parents keep their entries, so image_path() and parent() still answer for an
        // ended process.
        std::erase_if(running, [&](const ProcessEntry& entry) { return entry.pid == process; });
    }

    // Adds a running program under its path.
    void add(ProcessId process, PcPath path, ProcessId parent = 0)
    {
        // Has to come before the next line, which moves path away.
        running.push_back({to_lower(file_name(path)), process});
        paths[process] = std::move(path);
        // A parent left out is noted as 0, so parent() then answers 0 and not none.
        parents[process] = parent;
    }

    std::vector<ProcessEntry> running;
    std::map<ProcessId, PcPath> paths;
    std::map<ProcessId, ProcessId> parents, hosts;
    std::map<ProcessId, PcPath> started_from;
    std::map<PcPath, Offered, std::less<>> menu;
    std::vector<std::string> started; // command lines
    std::vector<ProcessId> asked_to_end, ended;
};

// Plays a desktop from fields that the test sets. Requests are written down without changing the
// other answers: after bring_to_front() the foreground is the same as before.
class FakeDesktop final : public Desktop {
public:
    std::optional<ProcessId> foreground_process() override { return foreground; }
    // Each process has one window, which bears its number.
    std::optional<FrontWindow> front_window() override
    {
        return foreground ? std::optional(FrontWindow{*foreground, foreground, front_area}) : std::nullopt;
    }
    void bring_to_front(std::uint64_t window) override { brought_to_front.lock()->push_back(window); }
    // With no foreground process this is false for any window, as an empty optional equals no
    // number.
    bool reaches(Aim, std::uint64_t window) override { return foreground == window; }
    Hold watch_front(std::function<void()> changed) override
    {
        front_changed = std::move(changed);
        // Letting go leaves the function empty, and calling an empty std::function throws, so a
        // test that calls it later must check it first.
        return Hold([this] { front_changed = nullptr; });
    }
    std::uint32_t idle_seconds() override { return idle; }
    std::size_t windows_of(std::span<const ProcessId> processes, bool close) override
    {
        // With windows for 5 and 7, asking about 5, 6 and 7 gives 2. Closing leaves with_window
        // alone, so the same call again gives the same count.
        std::size_t count = 0;
        for (auto process : processes)
            if (with_window.contains(process)) {
                ++count;
                if (close)
                    asked_to_close.push_back(process);
            }
        return count;
    }
    bool full_screen() override { return in_full_screen; }
    bool locked() override { return is_locked; }

    std::optional<ProcessId> foreground;
    FrontWindow::Area front_area{0, 0, 1920, 1080};
    std::function<void()> front_changed; // the test calls it
    Guarded<std::vector<std::uint64_t>> brought_to_front;
    std::uint32_t idle = 0;
    std::set<ProcessId> with_window;
    std::vector<ProcessId> asked_to_close;
    bool in_full_screen = false, is_locked = false;
};

// Notes each address or path in opened instead of opening it; move_to_trash() alone acts on the
// disk.
class FakeOpener final : public Opener {
public:
    Result<> open_address(std::string_view url) override { return note(url); }
    Result<> open_folder(const Path& folder) override { return note(folder.string()); }
    Result<> show_in_folder(const Path& file) override { return note(file.string()); }
    Result<> open_file(const Path& file) override { return note(file.string()); }
    Result<> move_to_trash(const Path& file) override
    {
        std::error_code error;
        // remove() is false also when nothing lay there, so a missing file does not count as
        // moved.
        return std::filesystem::remove(file, error) ? Result<>() : word(error.message());
    }

    Guarded<std::vector<std::string>> opened;

private:
    Result<> note(std::string_view what)
    {
        opened.lock()->emplace_back(what);
        return {};
    }
};

// Answers with what the test has put into the fields, whatever the caller asks for.
class FakeDialogs final : public Dialogs {
public:
    std::vector<Path> pick_files(std::string_view, const std::vector<FileKind>&, bool) override
    {
        return files;
    }
    std::optional<Path> pick_folder(std::string_view) override { return folder; }

    std::vector<Path> files;
    std::optional<Path> folder;
};

// Keeps secrets in memory. While broken is set, read() and write() fail with a sentence, but
// remove() still works.
class FakeSecretStore final : public SecretStore {
public:
    Result<std::optional<Secret>> read(std::string_view name) override
    {
        if (broken)
            return said("The keyring is locked.");
        // The copy is made while the map is locked. A name that is not stored is a success holding
        // none, which differs from the failure above.
        return secrets.with([&](auto& all) {
            auto found = all.find(std::string(name));
            return found == all.end() ? std::optional<Secret>() : found->second.copy();
        });
    }
    Result<> write(std::string_view name, const Secret& secret) override
    {
        if (broken)
            return said("The keyring is locked.");
        secrets.lock()->insert_or_assign(std::string(name), secret.copy());
        return {};
    }
    Result<> remove(std::string_view name) override
    {
        secrets.lock()->erase(std::string(name));
        // Noted even when nothing was stored under the name, and a later write() does not take it
        // out.
        removed.lock()->emplace(name);
        return {};
    }

    Guarded<std::map<std::string, Secret>> secrets;
    Guarded<std::set<std::string>> removed; // the names
    std::atomic<bool> broken = false;
};

class FakeAutostart final : public Autostart {
public:
    Result<> set(bool value) override
    {
        on = value;
        return {};
    }
    bool is_on() const override { return on; }

    bool on = false;
};

class FakeSystemFacts final : public SystemFacts {
public:
    std::string computer_name() override { return "TESTPC"; }
    std::string system_name() override { return "Test System 1"; }
    std::string processor() override { return "Test Processor"; }
    std::uint32_t processor_threads() override { return 8; }
    // 16 shifted by 30 is 17179869184, 16 GiB, which needs more than 32 bits, hence the 64-bit
    // type before the shift.
    std::uint64_t memory() override { return std::uint64_t{16} << 30; }
    std::vector<GraphicsCard> graphics() override { return {{"Test Graphics", std::uint64_t{8} << 30}}; }
    std::vector<Disk> disks() override { return {{"Test Disk", std::uint64_t{1} << 40}}; }
};

class FakeProgramFile final : public ProgramFile {
public:
    bool is_program(std::string_view path) override
    {
        // Goes by the ending of the name alone, so the file need not exist.
        return equal_ignoring_ascii_case(file_extension(path), "exe");
    }
    std::optional<std::string> product_name(std::string_view program) override
    {
        // Looked up by the exact path, case included.
        auto found = product_names.find(std::string(program));
        return found == product_names.end() ? std::nullopt : std::optional(found->second);
    }
    std::optional<Icon> icon(std::string_view, int) override { return std::nullopt; }
    bool wants_administrator(std::string_view) override { return false; }

    std::map<std::string, std::string> product_names;
};

class FakeNetwork final : public Network {
public:
    std::vector<NetworkAdapter> connected() override { return adapters; }
    std::vector<std::string> addresses() override { return {}; }

    std::vector<NetworkAdapter> adapters;
};

// Holds one of each fake by shared pointer, and platform() hands out those same objects. A test
// can therefore change a field after the feature was built, and the feature's next call meets the
// new value. Copies of this struct share the fakes too.
struct FakeSystem {
    std::shared_ptr<FakeFolders> folders = std::make_shared<FakeFolders>();
    std::shared_ptr<FakeDrives> drives = std::make_shared<FakeDrives>();
    std::shared_ptr<FakeRegistry> registry = std::make_shared<FakeRegistry>();
    std::shared_ptr<FakeProcesses> processes = std::make_shared<FakeProcesses>();
    std::shared_ptr<FakeDesktop> desktop = std::make_shared<FakeDesktop>();
    std::shared_ptr<FakeOpener> opener = std::make_shared<FakeOpener>();
    std::shared_ptr<FakeDialogs> dialogs = std::make_shared<FakeDialogs>();
    std::shared_ptr<FakeSecretStore> secrets = std::make_shared<FakeSecretStore>();
    std::shared_ptr<FakeAutostart> autostart = std::make_shared<FakeAutostart>();
    std::shared_ptr<FakeSystemFacts> facts = std::make_shared<FakeSystemFacts>();
    std::shared_ptr<FakeProgramFile> program_file = std::make_shared<FakeProgramFile>();
    std::shared_ptr<FakeNetwork> network = std::make_shared<FakeNetwork>();

    Platform platform() const
    {
        // Designated initializers must stand in the order in which Platform declares its members.
        return {.folders = folders,
                .drives = drives,
                .registry = registry,
                .processes = processes,
                .desktop = desktop,
                .opener = opener,
                .dialogs = dialogs,
                .secrets = secrets,
                .autostart = autostart,
                .facts = facts,
                .program_file = program_file,
                .network = network};
    }
};

}
