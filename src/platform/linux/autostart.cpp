#include "platform/autostart.h"

#include <cstdlib>

#include "base/files.h"
#include "platform/linux/desktop_entry.h"
#include "platform/linux/services.h"
#include "platform/linux/user_folders.h"

namespace pexlo {

namespace {

// The next login has another environment: what makes this Pexlo the one that it is goes into the entry.
std::vector<std::string> own_environment()
{
    std::vector<std::string> settings;
    for (std::string name : {"PEXLO_SERVICE", "PEXLO_SERVICE_CA", "PEXLO_PC", "XDG_DATA_HOME"}) {
        const char* value = std::getenv(name.c_str());
        if (!value || !*value)
            continue;
        std::error_code ignored;
        auto text = name == "PEXLO_SERVICE" ? value : std::filesystem::absolute(value, ignored).string();
        settings.push_back(name + "=" + text);
    }
    return settings;
}

// The desktop starts what lies in one folder of the user's settings.
class LinuxAutostart final : public Autostart {
public:
    LinuxAutostart(const Path& home, Path program)
        : file_(autostart_folder(home) / entry_name), program_(std::move(program))
    {}

    Result<> set(bool on) override
    {
        std::error_code error;
        if (!on) {
            std::filesystem::remove(file_, error);
            if (error)
                return said("Pexlo could not take itself out of what starts with the PC.");
            return {};
        }
        auto entry = "[Desktop Entry]\n"
                     "Type=Application\n"
                     "Name=Pexlo\n"
                     "Icon=net.pexlo.desktop\n"
                     "Exec=" +
                     command_line(program_, own_environment()) + " --background\n";
        if (read_file(file_) == entry) // as at most starts
            return {};
        return replace_file(file_, entry);
    }

    // Some desktops take the file away, others write into it.
    bool is_on() const override
    {
        auto entry = read_file(file_);
        return entry && !entry->contains("\nHidden=true") && !entry->contains("-Autostart-enabled=false");
    }

private:
    Path file_, program_;
};

}

std::shared_ptr<Autostart> linux_autostart(const Path& home)
{
    // Read at the start: an update puts another file in its place.
    std::error_code error;
    return linux_autostart(home, std::filesystem::read_symlink("/proc/self/exe", error));
}

std::shared_ptr<Autostart> linux_autostart(const Path& home, const Path& program)
{
    return std::make_shared<LinuxAutostart>(home, program);
}

}
