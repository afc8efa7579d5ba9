/*
 * Answers where the user's folders are, from environment variables, the desktop's own settings
 * file and fixed names below the home folder. Nothing is cached: each question reads its sources
 * again, so a changed variable or file shows at the next call. The functions below the class serve
 * it and other users of the config and autostart folders.
 */
#include "platform/folders.h"

#include <cstdlib>

#include <libintl.h>
#include <pwd.h>
#include <sys/xattr.h>
#include <unistd.h>

#include "base/text.h"
#include "platform/linux/services.h"
#include "platform/linux/user_folders.h"

namespace pexlo {

namespace {

constexpr auto identifier = "net.pexlo.desktop";

// Unset and empty variables look the same to the callers.
std::string variable(const char* name)
{
    const char* value = std::getenv(name);
    return value ? value : "";
}

class LinuxFolders final : public Folders {
public:
    Path data() const override
    {
        auto base = variable("XDG_DATA_HOME");
        // A relative path in the variable is ignored, as if it were not set.
        return (base.starts_with('/') ? Path(base) : home() / ".local" / "share") / identifier;
    }
    Path home() const override
    {
        if (auto folder = variable("HOME"); !folder.empty())
            return folder;
        // Without HOME the password database decides, and the root is the last resort for a user
        // who is not in it.
        const auto* user = getpwuid(getuid());
        return user ? user->pw_dir : "/";
    }
    Path downloads() const override { return user_folder(home(), "XDG_DOWNLOAD_DIR", "Downloads"); }
    Path videos() const override { return user_folder(home(), "XDG_VIDEOS_DIR", "Videos"); }
    Path screenshots() const override
    {
        auto pictures = user_folder(home(), "XDG_PICTURES_DIR", "Pictures");
        // GNOME names it in the person's language.
        auto translated = pictures / dgettext("gnome-shell", "Screenshots");
        // dgettext returns the English word itself if it has no translation, so both paths are
        // then the same. A failed look counts as a missing folder and does not throw.
        std::error_code missing;
        return std::filesystem::exists(translated, missing) ? translated : pictures / "Screenshots";
    }
    Path runtime() const override
    {
        if (auto folder = variable("XDG_RUNTIME_DIR"); folder.starts_with('/'))
            return folder;
        return data() / "runtime";
    }

    // Only a hint for other programs: the result is ignored, so a file system without extended
    // attributes leaves the file unmarked.
    void mark_as_downloaded(const Path& file, std::string_view origin) const override
    {
        (void)setxattr(file.c_str(), "user.xdg.origin.url", origin.data(), origin.size(), 0);
    }
};

}

Path config_folder(const Path& home)
{
    auto config = variable("XDG_CONFIG_HOME");
    return config.starts_with('/') ? Path(config) : home / ".config";
}

// Whoever only tries the program names a folder that no desktop looks into.
Path autostart_folder(const Path& home)
{
    auto own = variable("PEXLO_AUTOSTART");
    return own.empty() ? config_folder(home) / "autostart" : Path(own);
}

// The desktop keeps the names of the user's folders in a small file: XDG_DOWNLOAD_DIR="$HOME/Downloads"
Path user_folder(const Path& home, std::string_view key, std::string_view otherwise)
{
    auto text = read_file(config_folder(home) / "user-dirs.dirs", 65536).value_or("");
    for (auto line : split(text, '\n')) {
        // Comments and other keys fail the comparison. A line with the right key but an unusable
        // value does not end the search, so a later one can still answer.
        auto equals = line.find('=');
        if (equals == line.npos || trim(line.substr(0, equals)) != key)
            continue;
        auto value = trim(line.substr(equals + 1));
        // The length is checked because a lone quote would pass as both the first and the last
        // character.
        if (value.size() < 2 || value.front() != '"' || value.back() != '"')
            continue;
        value = value.substr(1, value.size() - 2);
        // "$HOME/Downloads" loses its first six characters and is put below the given home folder,
        // which need not be the one in the variable. Nothing else is expanded.
        if (value.starts_with("$HOME/"))
            return home / value.substr(6);
        if (value.starts_with('/'))
            return value;
    }
    return home / otherwise;
}

std::shared_ptr<Folders> linux_folders()
{
    return std::make_shared<LinuxFolders>();
}

}
