#include "platform/autostart.h"

#include <cstdlib>

#include "base/files.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

// In quotes, as desktop files want it: what the quotes leave special comes after a backslash, and every
// backslash is doubled because the file's texts have escapes of their own.
std::string in_quotes(const std::string& path)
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

// The next login has another environment: what makes this Pexlo the one that it is goes into the entry.
std::string own_environment()
{
    std::string settings;
    for (std::string name : {"PEXLO_SERVICE", "PEXLO_SERVICE_CA", "PEXLO_PC", "XDG_DATA_HOME"}) {
        const char* value = std::getenv(name.c_str());
        if (!value || !*value)
            continue;
        std::error_code ignored;
        auto text = name == "PEXLO_SERVICE" ? value : std::filesystem::absolute(value, ignored).string();
        settings += in_quotes(name + "=" + text) + " ";
    }
    return settings.empty() ? "" : "env " + settings;
}

// Whoever only tries the program names a folder that no desktop looks into.
Path entry_folder(const Path& home)
{
    if (const char* own = std::getenv("PEXLO_AUTOSTART"); own && *own)
        return own;
    const char* config = std::getenv("XDG_CONFIG_HOME");
    return (config && *config == '/' ? Path(config) : home / ".config") / "autostart";
}

// The desktop starts what lies in one folder of the user's settings.
class LinuxAutostart final : public Autostart {
public:
    explicit LinuxAutostart(const Path& home) : file_(entry_folder(home) / "net.pexlo.desktop.desktop")
    {
        // Read at the start: an update puts another file in its place.
        std::error_code error;
        program_ = std::filesystem::read_symlink("/proc/self/exe", error);
    }

    bool enabled() override { return std::filesystem::exists(file_); }
    Result<> set(bool on) override
    {
        std::error_code error;
        if (!on) {
            std::filesystem::remove(file_, error);
            if (error)
                return said("Pexlo could not take itself out of what starts with the PC.");
            return {};
        }
        return replace_file(file_, "[Desktop Entry]\n"
                                   "Type=Application\n"
                                   "Name=Pexlo\n"
                                   "Icon=net.pexlo.desktop\n"
                                   "Exec=" +
                                       own_environment() + in_quotes(program_.string()) + " --background\n");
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
