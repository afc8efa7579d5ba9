#include "platform/autostart.h"

#include <cstdlib>

#include "base/files.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

// In quotes, as desktop files want it: what the quotes leave special comes after a backslash, and every
// backslash is doubled because the file's texts have escapes of their own.
std::string quoted(const std::string& path)
{
    std::string text = "\"";
    for (char character : path) {
        if (std::string_view("\"`$\\").contains(character))
            text += "\\\\";
        text += character;
        if (character == '%' || character == '\\')
            text += character;
    }
    return text + '"';
}

// The desktop starts what lies in one folder of the user's settings.
class LinuxAutostart final : public Autostart {
public:
    explicit LinuxAutostart(const Path& home)
    {
        const char* config = std::getenv("XDG_CONFIG_HOME");
        file_ = (config && *config == '/' ? Path(config) : home / ".config") / "autostart" /
                "net.pexlo.desktop.desktop";
        // Read at the start: an update puts another file in its place.
        std::error_code error;
        program_ = std::filesystem::read_symlink("/proc/self/exe", error);
    }

    bool enabled() override { return std::filesystem::exists(file_); }
    Result<> set(bool on) override
    {
        // Whoever tries the program with a service of their own does not want it, or loses it, at the next
        // login.
        if (std::getenv("PEXLO_SERVICE"))
            return {};
        std::error_code error;
        if (!on) {
            std::filesystem::remove(file_, error);
            return {};
        }
        return replace_file(file_, "[Desktop Entry]\n"
                                   "Type=Application\n"
                                   "Name=Pexlo\n"
                                   "Icon=net.pexlo.desktop\n"
                                   "Exec=" +
                                       quoted(program_.string()) + " --background\n");
    }

private:
    Path file_, program_;
};

}

std::shared_ptr<Autostart> linux_autostart(const Path& home)
{
    return std::make_shared<LinuxAutostart>(home);
}

}
