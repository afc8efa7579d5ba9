/*
 * Installs, updates and removes the program, each time taking hold of the folder first so that two
 * runs cannot mix. A marker file tells an installed folder from any other and remembers which
 * folders were made; it is written before the program and deleted after it, so that removing can
 * find its way even after a broken run. Steps go in order, report their progress and stop at the
 * first error that matters. Removing can be started from a temporary copy, which gets the
 * installed folder as an argument.
 */
#include "setup/installer.h"

#include <algorithm>
#include <cstdlib>
#include <set>

#include "base/text.h"
#include "platform/folders.h"
#include "platform/installation.h"
#include "platform/secret_store.h"
#include "records/app.h"
#include "store/store.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;

// It lists the folders that installing had to make, so that removing takes those and no others.
constexpr auto marker_name = ".installed";
constexpr auto copy_name = "pexlo-uninstall", copy_folder_prefix = "pexlo-uninstall-";

// Paths below the data folder, each deleted with all it holds when the history is wiped. Log files
// are found by their extension instead.
constexpr const char* history_names[] = {
    "pexlo.db", "pexlo.db-wal", "pexlo.db-shm", "pexlo.db-journal", "pexlo.db.bad",
    "modules",  "updates",      "page",         "page-cache",       "module-data/clips/recorder/ffmpeg"};

using MadeFolders = std::set<std::string, std::greater<>>; // each before the one that holds it

bool has_marker(const Path& folder)
{
    std::error_code error;
    return folder.is_absolute() && fs::is_regular_file(folder / marker_name, error);
}

// Compares what the paths lead to, not how they are spelled, so a link and its target are the
// same. If either cannot be looked up, the answer is no.
bool same_folder(const Path& one, const Path& other)
{
    std::error_code error;
    return fs::equivalent(one, other, error);
}

MadeFolders noted_folders(const Path& folder)
{
    // A marker that is missing or cannot be read gives an empty set, so nothing is then taken for
    // a folder that installing made.
    MadeFolders noted;
    auto text = read_file(folder / marker_name, 65536).value_or("");
    for (auto line : split(text, '\n'))
        if (line.starts_with('/'))
            noted.emplace(line);
    return noted;
}

Result<> write_marker(const Path& folder, const MadeFolders& made)
{
    std::string lines;
    for (const auto& each : made)
        lines += each + '\n';
    return replace_file(folder / marker_name, lines);
}

void add_missing(MadeFolders& made, Path folder)
{
    // Climbs until something exists: for /opt/a/b with only /opt there, it notes /opt/a/b and
    // /opt/a. The root has no relative path, which ends the climb at the latest.
    for (std::error_code error; folder.has_relative_path() && !fs::exists(folder, error) && !error;
         folder = folder.parent_path())
        made.insert(folder.string());
}

void remove_empty(const MadeFolders& folders)
{
    // Removing a folder that still holds something fails, and that failure is ignored on purpose.
    // Since /opt/a/b comes before /opt/a, the inner folder is gone when the outer one is tried. A
    // link in a folder's place is not followed and stays.
    for (const auto& folder : folders)
        if (std::error_code stays; fs::is_directory(fs::symlink_status(folder, stays)))
            fs::remove(folder, stays);
}

Result<Path> checked_folder(const std::string& text)
{
    // "/a/../b/" becomes "/b/" here and "/b" at the end. Control characters are refused, as a line
    // break would tear the path in two in the marker, which holds one per line.
    auto folder = Path(text).lexically_normal();
    if (!folder.is_absolute() ||
        std::ranges::any_of(text, [](unsigned char c) { return c < 32 || c == 127; }))
        return said("Choose a folder by its whole path, beginning with a slash.");
    return folder.has_filename() ? folder : folder.parent_path();
}

std::unexpected<Error> in_use()
{
    return said("Pexlo is just being installed or removed there. Let that finish first.");
}

// A folder in which only this installer works. If nothing comes there, what had to be made for it goes again.
class Workplace {
public:
    // The missing folders must be noted before enter makes them; afterwards none would be missing.
    explicit Workplace(Path folder) : folder_(std::move(folder)) { add_missing(made_, folder_); }
    // After a success the folder holds the program and its marker, so it is not empty and stays.
    // The hold is released only after this body has run, so the clearing is still done alone.
    ~Workplace() { remove_empty(made_); }
    Workplace(const Workplace&) = delete;

    Result<> enter(Installation& installation)
    {
        if (!installation.may_write(folder_))
            return said("That folder is protected, so Pexlo cannot be put there.");
        std::error_code failed;
        if (fs::create_directories(folder_, failed); failed)
            return said("Pexlo could not make that folder. Choose another one.");
        hold_ = installation.enter(folder_);
        return hold_ ? Result<>() : in_use();
    }

    const MadeFolders& made() const { return made_; }

private:
    const Path folder_;
    MadeFolders made_;
    std::shared_ptr<void> hold_;
};

// Whether the file that is to be replaced is Pexlo's own.
Result<> check_program(const Installation& installation, const Path& folder)
{
    auto program = installation.program_in(folder);
    auto existing = installation.existing_folder();
    std::error_code missing;
    // The link itself is looked at, so even one that leads nowhere counts as a file in the way. A
    // file already there is accepted if the folder has a marker or is the known installation, or
    // if the file is the program now running.
    if (!fs::exists(fs::symlink_status(program, missing)) || has_marker(folder) ||
        (existing && same_folder(*existing, folder)) ||
        fs::equivalent(program, installation.running_program(), missing))
        return {};
    return said("Another file called " + program.filename().string() +
                " lies in that folder. Choose another one.");
}

// The program's file changes last, and before what runs is closed: after any failure the version that was
// there is still there, and runs on.
Result<Path> place_program(Installation& installation, const Path& folder, MadeFolders made,
                           const ProgressSink& report)
{
    TRY(check_program(installation, folder));
    auto existing = installation.existing_folder();
    for (const auto& entries : installation.entry_folders())
        add_missing(made, entries);
    // On a repeated install the folders exist already and would not be noted again, so the notes
    // of earlier runs, here and in the former folder, must be carried over.
    made.merge(noted_folders(folder));
    if (existing)
        made.merge(noted_folders(*existing));

    report({15, "Copying Pexlo"});
    auto program = installation.program_in(folder);
    bool had_marker = has_marker(folder);
    // The marker goes first, since run_uninstall refuses a folder without one and could not remove
    // a program left there.
    auto placed = write_marker(folder, made);
    if (placed)
        placed = installation.copy_program(program);
    if (!placed) {
        // Only a marker that this run brought is taken back. One from before still belongs to the
        // version that stays.
        if (std::error_code ignored; !had_marker)
            fs::remove(folder / marker_name, ignored);
        return std::unexpected(placed.error());
    }

    report({60, "Closing Pexlo"});
    installation.close_running(program);
    // When the program moves to another folder, the former copy may be running as well.
    if (existing && !same_folder(*existing, folder))
        installation.close_running(installation.program_in(*existing));
    return program;
}

Result<> remove_files(std::initializer_list<Path> files)
{
    // A file that is already gone is no error, so a removal that broke off can be repeated.
    for (const auto& file : files)
        if (std::error_code error; fs::remove(file, error), error)
            return said("Pexlo could not remove its files. Check that their folder is not protected.");
    return {};
}

Result<> remove_program(const Installation& installation, const Path& folder)
{
    auto program = installation.program_in(folder);
    return remove_files({Path(program) += ".tmp", program});
}

// Last of all: with the marker, removing can be tried again.
Result<> remove_marker(const Path& folder)
{
    // The notes must be read before the file that holds them is deleted.
    auto made = noted_folders(folder);
    TRY(remove_files({folder / marker_name}));
    remove_empty({folder.string()});
    remove_empty(made);
    return {};
}

// A new program that nothing leads to would stay for good.
Result<> enter_in_menu(Installation& installation, const Path& program, std::string_view icon_png,
                       bool is_new)
{
    // Asked before the entries change, because what counts as the existing folder may differ
    // afterwards.
    auto former = installation.existing_folder();
    auto added = installation.add_to_menu(program, icon_png);
    if (added || !is_new)
        return added;
    // Entries that led to a former copy are left alone; only where there was none are half-made
    // ones cleared.
    if (!former)
        (void)installation.remove_entries();
    auto folder = program.parent_path();
    // If the entries lead to the new folder in spite of the error, the program stays, since it can
    // be found and removed.
    if (auto now = installation.existing_folder(); !now || !same_folder(*now, folder))
        if (remove_program(installation, folder))
            (void)remove_marker(folder);
    return added;
}

std::unexpected<Error> keyring_locked()
{
    return said(
        "Pexlo could not take its sign-in out of the keyring. Unlock it, or try again to leave it there, "
        "locked.");
}

Result<> keep_start_choice(const Path& data, bool on)
{
    auto store = Store::open(data / "pexlo.db");
    if (store) {
        auto settings = (*store)->record<Settings>("settings");
        settings.launchAtStartup = on;
        if ((*store)->keep("settings", settings))
            return {};
    }
    return said("Pexlo could not save your choices. Check that the disk is not full or protected.");
}

Result<> wipe_history(const Path& data)
{
    // The whole list is gathered first, so nothing is deleted while the folder is being walked.
    // Names that do not exist are no error for remove_all.
    std::vector<Path> history;
    for (const auto* name : history_names)
        history.push_back(data / name);
    std::error_code error;
    for (fs::directory_iterator each(data, error), end; !error && each != end; each.increment(error))
        if (each->path().extension() == ".log")
            history.push_back(each->path());
    for (const auto& path : history)
        if (fs::remove_all(path, error), error)
            return said("Pexlo could not delete all of the history. Check that its folder is not protected.");
    return {};
}

}

bool is_installed_copy(const Path& program)
{
    return equal_ignoring_ascii_case(program.filename().string(), "pexlo") &&
           has_marker(program.parent_path());
}

Result<Path> run_install(const Platform& system, const SetupOptions& options, std::string_view icon_png,
                         const ProgressSink& report)
{
    auto& installation = *system.installation;
    report({5, "Getting ready"});
    auto folder = TRY(checked_folder(options.dir.value_or(installation.default_folder().string())));
    Workplace place(folder);
    TRY(place.enter(installation));
    // This and is_new must be read before the program is placed: place_program writes the marker,
    // after which the folder would no longer look new.
    auto former = installation.existing_folder();
    bool is_new = !has_marker(folder);
    auto program = TRY(place_program(installation, folder, place.made(), report));

    report({80, "Making the shortcuts"});
    TRY(enter_in_menu(installation, program, icon_png, is_new));
    // Nothing leads to the former copy any more, so nothing would ever remove it.
    if (former && !same_folder(*former, folder) && has_marker(*former) &&
        remove_program(installation, *former))
        (void)remove_marker(*former);
    // From here on the program is in place, so a failure reports an error but does not take the
    // installation back.
    TRY(installation.set_desktop_shortcut(program, options.desktopShortcut));
    TRY(installation.set_autostart(program, options.startWithWindows));
    TRY(keep_start_choice(system.folders->data(), options.startWithWindows));
    report({100, "Done"});
    return program;
}

Result<Path> run_update(const Platform& system, std::string_view icon_png, const ProgressSink& report)
{
    auto& installation = *system.installation;
    report({5, "Getting ready"});
    auto existing = installation.existing_folder();
    // An update stays where the program is, and only without a known installation goes to the
    // default folder.
    auto folder = existing.value_or(installation.default_folder());
    Workplace place(folder);
    TRY(place.enter(installation));
    bool is_new = !has_marker(folder);
    auto program = TRY(place_program(installation, folder, place.made(), report));
    // Entries that exist already lead to this folder, so they are left as they are.
    if (!existing)
        TRY(enter_in_menu(installation, program, icon_png, is_new));
    report({100, "Done"});
    return program;
}

Result<> run_uninstall(const Platform& system, const Path& folder, History history,
                       const ProgressSink& report)
{
    auto& installation = *system.installation;
    // Without this check a wrong path could cost someone a file that merely has the program's
    // name.
    if (!has_marker(folder))
        return said("Pexlo is not installed in that folder, so nothing was removed.");
    // Held until the function returns, so no install can start in the folder halfway through.
    auto alone = installation.enter(folder);
    if (!alone)
        return in_use();

    report({10, "Closing Pexlo"});
    installation.close_running(installation.program_in(folder));

    // The program before all that it kept: whoever still has it is still signed in.
    report({25, "Removing Pexlo"});
    // Its password may be forgotten: whoever was told so once may go on without it.
    bool stays_locked = system.secrets->stays_locked();
    // A trial read: a keyring that does not open stops the run while the program is still there to
    // try again with.
    if (!system.secrets->read("device-token") && !stays_locked)
        return keyring_locked();
    TRY(remove_program(installation, folder));

    report({40, "Signing this PC out"});
    if (!system.secrets->remove("device-token") && !stays_locked)
        return keyring_locked();
    if (history == History::Wipe) {
        report({55, "Deleting the history"});
        TRY(wipe_history(system.folders->data()));
    }

    report({80, "Removing the shortcuts"});
    // Those of a copy in another folder are that one's.
    if (auto existing = installation.existing_folder(); !existing || same_folder(*existing, folder))
        TRY(installation.remove_entries());
    TRY(remove_marker(folder));
    report({100, "Done"});
    return {};
}

Result<> start_uninstall_copy(const Platform& system, bool quiet)
{
    auto& installation = *system.installation;
    std::error_code error;
    // mkdtemp replaces the six X in place and makes the folder, so the string names the real one
    // afterwards.
    auto folder = (fs::temp_directory_path(error) / copy_folder_prefix).string() + "XXXXXX";
    if (error || !mkdtemp(folder.data()))
        return said("Pexlo could not make a temporary folder.");
    auto copy = Path(folder) / copy_name;
    std::vector<std::string> arguments = {"--uninstall-run", installation.running_program().parent_path()};
    if (quiet)
        arguments.emplace_back("--quiet");
    auto started = installation.copy_program(copy);
    if (started)
        started = installation.start(copy, arguments);
    // A copy that did start is left alone here, since its file is in use; delete_uninstall_copy is
    // there for it.
    if (!started)
        delete_uninstall_copy(copy);
    return started;
}

void delete_uninstall_copy(const Path& program)
{
    std::error_code error;
    auto folder = program.parent_path();
    // All three must hold: the file's name, the folder's prefix, and a place directly in the
    // temporary folder. Called with an installed program, this deletes nothing.
    if (program.filename() != copy_name || !folder.filename().string().starts_with(copy_folder_prefix) ||
        !same_folder(folder.parent_path(), fs::temp_directory_path(error)))
        return;
    fs::remove(program, error);
    // Goes only if it is empty, so anything else put there keeps it.
    fs::remove(folder, error);
}

}
