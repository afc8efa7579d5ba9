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

constexpr const char* history_names[] = {
    "pexlo.db", "pexlo.db-wal", "pexlo.db-shm", "pexlo.db-journal", "pexlo.db.bad",
    "modules",  "updates",      "page",         "page-cache",       "module-data/clips/recorder/ffmpeg"};

using MadeFolders = std::set<std::string, std::greater<>>; // each before the one that holds it

bool has_marker(const Path& folder)
{
    std::error_code error;
    return folder.is_absolute() && fs::is_regular_file(folder / marker_name, error);
}

bool same_folder(const Path& one, const Path& other)
{
    std::error_code error;
    return fs::equivalent(one, other, error);
}

MadeFolders noted_folders(const Path& folder)
{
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
    for (std::error_code error; folder.has_relative_path() && !fs::exists(folder, error) && !error;
         folder = folder.parent_path())
        made.insert(folder.string());
}

void remove_empty(const MadeFolders& folders)
{
    for (const auto& folder : folders)
        if (std::error_code stays; fs::is_directory(fs::symlink_status(folder, stays)))
            fs::remove(folder, stays);
}

Result<Path> checked_folder(const std::string& text)
{
    auto folder = Path(text).lexically_normal();
    if (!folder.is_absolute() ||
        std::ranges::any_of(text, [](unsigned char c) { return c < 32 || c == 127; }))
        return said("Choose a folder by its whole path, beginning with a slash.");
    return folder.has_filename() ? folder : folder.parent_path();
}

// The program's file changes last, and before what runs is closed: after any failure the version that was
// there is still there, and runs on.
Result<Path> place_program(Installation& installation, const Path& folder, const ProgressSink& report)
{
    if (!installation.may_write(folder))
        return said("That folder is protected, so Pexlo cannot be put there.");
    auto existing = installation.existing_folder();
    MadeFolders for_program;
    add_missing(for_program, folder);
    auto made = for_program;
    for (const auto& entries : installation.entry_folders())
        add_missing(made, entries);
    made.merge(noted_folders(folder));
    if (existing)
        made.merge(noted_folders(*existing));

    report({15, "Copying Pexlo"});
    auto program = installation.program_in(folder);
    bool had_marker = has_marker(folder);
    auto placed = write_marker(folder, made);
    if (placed)
        placed = installation.copy_program(program);
    if (!placed) {
        if (std::error_code ignored; !had_marker)
            fs::remove(folder / marker_name, ignored);
        remove_empty(for_program);
        return std::unexpected(placed.error());
    }

    report({60, "Closing Pexlo"});
    installation.close_running(program);
    if (existing && !same_folder(*existing, folder))
        installation.close_running(installation.program_in(*existing));
    return program;
}

Result<> remove_program(const Installation& installation, const Path& folder)
{
    auto program = installation.program_in(folder);
    // The marker last: with it, removing can be tried again.
    for (const auto& file : {Path(Path(program) += ".tmp"), program, folder / marker_name})
        if (std::error_code error; fs::remove(file, error), error)
            return said("Pexlo could not remove its files. Check that their folder is not protected.");
    remove_empty({folder.string()});
    return {};
}

Result<> keep_start_choice(const Path& data, bool on)
{
    auto store = Store::open(data / "pexlo.db");
    if (store) {
        auto settings = from_json<Settings>((*store)->kv_get("settings").value_or("")).value_or(Settings());
        settings.launchAtStartup = on;
        if ((*store)->kv_set("settings", to_json(settings)))
            return {};
    }
    return said("Pexlo could not save your choices. Check that the disk is not full or protected.");
}

Result<> wipe_history(const Path& data)
{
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
    auto former = installation.existing_folder();
    auto program = TRY(place_program(installation, folder, report));

    report({80, "Making the shortcuts"});
    TRY(installation.add_to_menu(program, icon_png));
    TRY(installation.set_desktop_shortcut(program, options.desktopShortcut));
    TRY(installation.set_autostart(program, options.startWithWindows));
    TRY(keep_start_choice(system.folders->data(), options.startWithWindows));
    // Nothing leads to the former copy any more, so nothing would ever remove it.
    if (former && !same_folder(*former, folder) && has_marker(*former))
        (void)remove_program(installation, *former);
    report({100, "Done"});
    return program;
}

Result<Path> run_update(const Platform& system, std::string_view icon_png, const ProgressSink& report)
{
    auto& installation = *system.installation;
    report({5, "Getting ready"});
    auto existing = installation.existing_folder();
    auto program = TRY(place_program(installation, existing.value_or(installation.default_folder()), report));
    if (!existing)
        TRY(installation.add_to_menu(program, icon_png));
    report({100, "Done"});
    return program;
}

Result<> run_uninstall(const Platform& system, const Path& folder, History history,
                       const ProgressSink& report)
{
    auto& installation = *system.installation;
    if (!has_marker(folder))
        return said("Pexlo is not installed in that folder, so nothing was removed.");
    auto made = noted_folders(folder);

    report({10, "Closing Pexlo"});
    installation.close_running(installation.program_in(folder));

    report({40, "Signing this PC out"});
    if (!system.secrets->remove("device-token"))
        return said("Pexlo could not take its sign-in out of the keyring. Unlock it and try again.");
    if (history == History::Wipe) {
        report({55, "Deleting the history"});
        TRY(wipe_history(system.folders->data()));
    }

    report({70, "Removing the shortcuts"});
    // Those of a copy in another folder are that one's.
    if (auto existing = installation.existing_folder(); !existing || same_folder(*existing, folder))
        TRY(installation.remove_entries());

    report({85, "Removing Pexlo"});
    TRY(remove_program(installation, folder));
    remove_empty(made);
    report({100, "Done"});
    return {};
}

Result<> start_uninstall_copy(const Platform& system, bool quiet)
{
    auto& installation = *system.installation;
    std::error_code error;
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
    if (!started)
        delete_uninstall_copy(copy);
    return started;
}

void delete_uninstall_copy(const Path& program)
{
    std::error_code error;
    auto folder = program.parent_path();
    if (program.filename() != copy_name || !folder.filename().string().starts_with(copy_folder_prefix) ||
        !same_folder(folder.parent_path(), fs::temp_directory_path(error)))
        return;
    fs::remove(program, error);
    fs::remove(folder, error);
}

}
