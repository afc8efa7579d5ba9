#include "platform/linux/installation.h"

#include <csignal>
#include <cstdlib>

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include "base/file_replacement.h"
#include "platform/autostart.h"
#include "platform/children.h"
#include "platform/folders.h"
#include "platform/installation.h"
#include "platform/linux/descriptor.h"
#include "platform/linux/desktop_entry.h"
#include "platform/linux/launch.h"
#include "platform/linux/user_folders.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;

constexpr auto own_file = "/proc/self/exe";

// The other processes that run from a file, also when it has been replaced since.
std::vector<pid_t> processes_of(const Path& program)
{
    std::error_code error;
    auto file = fs::weakly_canonical(program, error).string();
    std::vector<pid_t> found;
    if (error)
        return found;
    for (fs::directory_iterator each("/proc", error), end; !error && each != end; each.increment(error)) {
        pid_t id = std::atoi(each->path().filename().c_str());
        if (id <= 0 || id == getpid())
            continue;
        std::error_code not_ours;
        auto image = fs::read_symlink(each->path() / "exe", not_ours).string();
        if (!not_ours && (image == file || image == file + " (deleted)"))
            found.push_back(id);
    }
    return found;
}

bool await_end(const Path& program, Milliseconds patience)
{
    SystemClock clock;
    for (auto begun = clock.uptime(); !processes_of(program).empty();)
        if (clock.uptime() - begun > patience || !clock.wait(Milliseconds(40)))
            return false;
    return true;
}

Result<> write_with_mode(const Path& file, std::string_view content, mode_t mode)
{
    TRY(replace_file(file, content));
    chmod(file.c_str(), mode);
    return {};
}

Result<> remove_entry(const Path& file)
{
    if (unlink(file.c_str()) != 0 && errno != ENOENT && errno != ENOTDIR)
        return said("Pexlo could not remove one of its shortcuts. Check that its folder is not protected.");
    return {};
}

class LinuxInstallation final : public Installation {
public:
    LinuxInstallation(const Folders& folders, std::shared_ptr<Children> children)
        : home_(folders.home()), data_(folders.data().parent_path()), children_(std::move(children))
    {
        std::error_code unknown;
        program_ = fs::read_symlink(own_file, unknown);
    }

    Path running_program() const override { return program_; }
    Path program_in(const Path& folder) const override { return folder / "pexlo"; }
    Path default_folder() const override { return data_ / "Programs" / "Pexlo"; }

    std::optional<Path> existing_folder() const override
    {
        auto program = program_of_entry(read_file(menu_file(), 65536).value_or(""));
        if (!program || access(program->c_str(), F_OK) != 0)
            return std::nullopt;
        return program->parent_path();
    }

    std::vector<Path> entry_folders() const override
    {
        return {menu_file().parent_path(), icon_file().parent_path(), shortcut_file().parent_path(),
                config_folder(home_), autostart_folder(home_)};
    }

    bool may_write(const Path& folder) const override
    {
        if (access(folder.c_str(), W_OK | X_OK) == 0)
            return true;
        return errno == ENOENT && folder.has_relative_path() && may_write(folder.parent_path());
    }

    std::shared_ptr<void> enter(const Path& folder) override
    {
        auto held = std::make_shared<Descriptor>(open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
        // Not every disk can tell; there one relies on the person.
        if (flock(*held, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
            return nullptr;
        return held;
    }

    Result<> copy_program(const Path& to) override
    {
        Descriptor source(open(own_file, O_RDONLY | O_CLOEXEC));
        FileReplacement copy(to);
        std::string piece(256 * 1024, '\0');
        for (ssize_t size; (size = read(source, piece.data(), piece.size())) != 0;) {
            if (size < 0)
                return said("Pexlo could not read its own file. Download it again.");
            TRY(copy.append({piece.data(), static_cast<std::size_t>(size)}));
        }
        // Before it has its name: what lies there can be run at any moment.
        if (chmod((Path(to) += ".tmp").c_str(), 0755) != 0)
            return said("Programs cannot be kept in that folder. Choose another one.");
        return copy.finish();
    }

    Result<> make_runnable(const Path& file) override
    {
        auto ldd = children_->find("ldd");
        if (!ldd || chmod(file.c_str(), 0700) != 0)
            return unchecked();
        auto child = children_->start({.program = *ldd, .arguments = {file.string()}, .gives_output = true});
        if (!child)
            return unchecked();
        std::string report;
        for (auto stream : {Child::Stream::Output, Child::Stream::Errors})
            for (std::string piece; !(piece = (*child)->read(stream)).empty();)
                report += piece;
        // It says so of a library and of a library's version, and then still ends with 0.
        if ((*child)->wait(Seconds(30)) != 0 || report.contains("not found"))
            return said(
                "The new version needs libraries that this PC does not have, so it was not installed.");
        return {};
    }

    Result<> start(const Path& program, const std::vector<std::string>& arguments) override
    {
        if (!launch(program, arguments, "/", {}))
            return said("Pexlo could not be started.");
        return {};
    }

    void close_running(const Path& program) override
    {
        if (processes_of(program).empty())
            return;
        (void)start(program, {"--quit"});
        if (await_end(program, Seconds(10)))
            return;
        for (auto id : processes_of(program))
            kill(id, SIGKILL);
        await_end(program, Seconds(2));
    }

    Result<> add_to_menu(const Path& program, std::string_view icon_png) override
    {
        TRY(write_with_mode(icon_file(), icon_png, 0644));
        TRY(write_with_mode(menu_file(), menu_entry(program), 0644));
        return change_link_handlers(with_link_handler);
    }

    Result<> set_desktop_shortcut(const Path& program, bool on) override
    {
        // Desktops start only those shortcuts that may be run.
        return on ? write_with_mode(shortcut_file(), menu_entry(program), 0755)
                  : remove_entry(shortcut_file());
    }

    Result<> set_autostart(const Path& program, bool on) override
    {
        return linux_autostart(home_, program)->set(on);
    }

    Result<> remove_entries() override
    {
        TRY(set_autostart({}, false));
        TRY(change_link_handlers(without_link_handler));
        for (const auto& file : {shortcut_file(), icon_file(), menu_file()})
            TRY(remove_entry(file));
        return {};
    }

private:
    Path menu_file() const { return data_ / "applications" / entry_name; }
    Path icon_file() const { return data_ / "icons" / "net.pexlo.desktop.png"; }
    Path shortcut_file() const { return user_folder(home_, "XDG_DESKTOP_DIR", "Desktop") / entry_name; }

    static std::unexpected<Error> unchecked()
    {
        return said("Pexlo could not check that the new version runs on this PC.");
    }

    // The list is the person's: it keeps its mode, and a link to it stays a link.
    Result<> change_link_handlers(std::string (*change)(std::string_view))
    {
        auto named = config_folder(home_) / "mimeapps.list";
        std::error_code missing;
        auto file = fs::canonical(named, missing);
        if (missing)
            file = named;
        struct stat facts {};
        bool exists = stat(file.c_str(), &facts) == 0;
        auto list = exists ? read_file(file) : std::string();
        if (!list)
            return said("Pexlo could not read which programs open links on this PC.");
        auto changed = change(*list);
        if (changed == *list)
            return {};
        if (changed.empty() && !fs::is_symlink(named, missing))
            return remove_entry(file);
        return write_with_mode(file, changed, exists ? facts.st_mode & 0777 : 0644);
    }

    Path home_, data_, program_;
    std::shared_ptr<Children> children_;
};

}

std::shared_ptr<Installation> linux_installation(const Folders& folders, std::shared_ptr<Children> children)
{
    return std::make_shared<LinuxInstallation>(folders, std::move(children));
}

}
