/*
 * Translates between Windows paths and native ones through the drive links of a Wine folder. Both
 * directions start from a table of drive letters and resolved folders, which is rebuilt when the
 * time of "dosdevices" changes. Towards native paths, each part is matched to the real spelling on
 * disk; towards Windows paths, the drive with the longest matching folder wins. The table and the
 * folders already found are caches behind Guarded, changed from const methods.
 */
#include "platform/drives.h"

#include <algorithm>
#include <cstdlib>
#include <map>
#include <unordered_map>

#include <sys/stat.h>
#include <sys/sysmacros.h>
#include <sys/vfs.h>

#include <fmt/format.h>
#include <linux/magic.h>

#include "base/guarded.h"
#include "base/text.h"
#include "platform/linux/pc_folder.h"
#include "platform/linux/services.h"

namespace pexlo {

namespace {

// A full cache is emptied as a whole, which bounds its memory and costs no more than finding the
// folders again.
constexpr std::size_t most_known_folders = 4096;

// Does not follow links, so a link whose target is missing still counts as an entry.
bool exists(const std::string& path)
{
    struct stat facts;
    return lstat(path.c_str(), &facts) == 0;
}

// The parts between slashes of either kind; "." and ".." are worked out as Windows does, without looking.
std::vector<std::string_view> parts_of(std::string_view path)
{
    std::vector<std::string_view> parts;
    while (!path.empty()) {
        auto cut = std::min(path.find_first_of("\\/"), path.size());
        auto part = path.substr(0, cut);
        // The last part has no slash behind it, and the minimum keeps the cut within the text.
        // From "\spiele\..\..\games" only "games" is left, as the second ".." finds nothing to
        // remove.
        path.remove_prefix(std::min(cut + 1, path.size()));
        if (part == ".." && !parts.empty())
            parts.pop_back();
        else if (!part.empty() && part != "." && part != "..")
            parts.push_back(part);
    }
    return parts;
}

// As an entry of the folder is really called: exactly so, else the one equal without case, else as asked.
std::string entry_name(const std::string& folder, std::string_view name)
{
    std::string exact(name);
    if (exists(folder + "/" + exact))
        return exact;
    auto wanted = to_lower(name);
    std::error_code error;
    // The slash makes an empty folder mean the root. Where several names differ only in case, the
    // first that the directory yields wins.
    for (std::filesystem::directory_iterator entry(folder + "/", error), end; !error && entry != end;
         entry.increment(error)) {
        auto found = entry->path().filename().string();
        if (to_lower(found) == wanted)
            return found;
    }
    return exact;
}

// The folder that a drive is, also while its disk is not there: it may come while Pexlo runs.
std::optional<std::string> target_of(const Path& drive)
{
    // The errors are kept apart because not being a link is no failure: a real directory in the
    // link's place is a drive as well.
    std::error_code error, is_no_link;
    auto target = std::filesystem::read_symlink(drive, is_no_link);
    if (is_no_link && !std::filesystem::is_directory(drive, error))
        return std::nullopt;
    // A relative target such as "../drive_c" counts from the folder of the link, while an absolute
    // one replaces that folder. Parts that do not exist yet are kept as they are written.
    auto folder = std::filesystem::weakly_canonical(is_no_link ? drive : drive.parent_path() / target, error);
    if (!folder.has_filename()) // "/media/disk/"
        folder = folder.parent_path();
    return error ? std::nullopt : std::optional(folder.string());
}

bool is_removable(dev_t device)
{
    // A partition's own folder has no such file; the one of its disk above it does.
    auto block = fmt::format("/sys/dev/block/{}:{}", major(device), minor(device));
    // The system follows the device's link before it goes up, so ".." leads from a partition to
    // its disk. Where neither file can be read, as for file systems without a block device, the
    // answer is no.
    for (const auto* place : {"/removable", "/../removable"})
        if (auto flag = read_file(block + place, 16))
            return flag->starts_with('1');
    return false;
}

// Neither a disc, nor a stick, nor somebody else's computer.
bool is_fixed(const Path& folder)
{
    struct stat facts;
    struct statfs system;
    if (stat(folder.c_str(), &facts) != 0 || !S_ISDIR(facts.st_mode) || statfs(folder.c_str(), &system) != 0)
        return false;
    // The numbers of CIFS and SMB2 have the top bit of 32 set and would be negative in a signed
    // field of that size.
    switch (static_cast<unsigned long>(system.f_type)) {
    case ISOFS_SUPER_MAGIC:
    case UDF_SUPER_MAGIC:
    case NFS_SUPER_MAGIC:
    case SMB_SUPER_MAGIC:
    case CIFS_SUPER_MAGIC:
    case SMB2_SUPER_MAGIC:
        return false;
    default:
        return !is_removable(facts.st_dev);
    }
}

class LinuxDrives final : public Drives {
public:
    explicit LinuxDrives(Path pc) : pc_(std::move(pc)) {}

    std::optional<Path> to_native(std::string_view path) const override
    {
        if (path.starts_with("\\\\?\\") || path.starts_with("//?/"))
            path.remove_prefix(4);
        // "C:" alone is the root of the drive. A zero character is refused because the C calls
        // further down would end the path there.
        if (path.size() < 2 || path[1] != ':' || path.find('\0') != path.npos)
            return std::nullopt;
        auto table = drives();
        auto drive = table->folders.find(ascii_lower(path.substr(0, 1))[0]);
        if (drive == table->folders.end())
            return std::nullopt;
        return find_below(drive->second, parts_of(path.substr(2)));
    }

    std::optional<PcPath> to_windows(const Path& path) const override
    {
        std::error_code error;
        // The folders in the table are resolved too, so links have to be resolved here before the
        // two can be compared as text.
        auto native = std::filesystem::canonical(path, error).string();
        if (error)
            native =
                std::filesystem::weakly_canonical(path, error).string(); // slower, and needs no such file
        // A name with a backslash inside has no Windows path.
        if (error || !native.starts_with('/') || native.find('\\') != native.npos)
            return std::nullopt;
        auto table = drives();
        const std::pair<const char, std::string>* best = nullptr;
        for (const auto& drive : table->folders) {
            const auto& folder = drive.second;
            // The slash check keeps "/pc/Other disks" out of a drive at "/pc/Other disk". The root
            // needs its own case, since the character behind its single slash already belongs to a
            // name.
            bool inside = folder == "/" || (native.starts_with(folder) &&
                                            (native.size() == folder.size() || native[folder.size()] == '/'));
            if (inside && (!best || folder.size() > best->second.size()))
                best = &drive;
        }
        if (!best)
            return std::nullopt;
        // Below "/pc/drive_c" the rest is "/Games" and loses its slash; below "/" the cut has
        // already taken it.
        auto rest = std::string_view(native).substr(best->second.size());
        if (rest.starts_with('/'))
            rest.remove_prefix(1);
        return join(std::string{ascii_upper(best->first), ':', '\\'}, rest);
    }

    std::vector<PcPath> fixed() const override
    {
        std::vector<PcPath> roots;
        auto table = drives();
        // Leaves out a and b, the letters of floppy drives. The disk is asked at every call, so a
        // drive whose folder is missing now is not listed.
        for (const auto& [letter, folder] : table->folders)
            if (letter >= 'c' && is_fixed(folder))
                roots.push_back({ascii_upper(letter), ':', '\\'});
        return roots;
    }

private:
    struct Table {
        std::map<char, std::string> folders; // by lower-case letter, resolved
        struct timespec changed = {};
    };

    // Holds for 'a' to 'z' only, which are the table's keys.
    static char ascii_upper(char letter) { return static_cast<char>(letter - 'a' + 'A'); }

    // Hands out a shared table that is not changed after it is stored, so a caller can go on
    // reading while another thread puts a new one in place.
    std::shared_ptr<const Table> drives() const
    {
        // Stays zero if the folder is missing. That table is cached as well, and is replaced once
        // the folder appears with a real time.
        struct stat facts = {};
        stat((pc_ / "dosdevices").c_str(), &facts);
        auto known = table_.copy();
        if (known && known->changed.tv_sec == facts.st_mtim.tv_sec &&
            known->changed.tv_nsec == facts.st_mtim.tv_nsec)
            return known;

        auto table = std::make_shared<Table>();
        // This time was read before the links. A link added during the loop gives the folder a
        // newer one, so the next call builds the table again; a time read afterwards could hide
        // the change.
        table->changed = facts.st_mtim;
        for (char letter = 'a'; letter <= 'z'; ++letter) {
            auto folder = target_of(pc_ / "dosdevices" / std::string{letter, ':'});
            if (!folder && letter == 'c')
                folder = target_of(pc_ / "drive_c");
            if (!folder && letter == 'z') // also where there is no Wine: native games lie there
                folder = "/";
            if (folder)
                table->folders[letter] = *folder;
        }
        table_.set(table);
        return table;
    }

    Path find_below(const std::string& drive, const std::vector<std::string_view>& parts) const
    {
        // The root turns into an empty text, so that adding "/" and a name does not give two
        // slashes.
        auto folder = drive == "/" ? "" : drive;
        if (parts.empty())
            return drive;
        std::string parent = folder;
        for (std::size_t i = 0; i + 1 < parts.size(); ++i)
            parent.append("/").append(parts[i]);
        // One look is enough where the path is already spelled as on disk; no directory has to be
        // read.
        if (auto exact = parent + "/" + std::string(parts.back()); exists(exact))
            return exact;

        // Launchers write their folders in any case. Where such a folder really lies is remembered: a scan
        // asks for thousands of files below the same few.
        if (auto known = known_folder(parent); known && exists(*known))
            return *known + "/" + entry_name(*known, parts.back());
        auto found = folder;
        for (std::size_t i = 0; i < parts.size(); ++i) {
            // Before the last part, found is the real parent: "/pc/drive_c/spiele" is remembered
            // as "/pc/drive_c/Spiele". A parent that has since been renamed fails the check above
            // and is looked up again here.
            if (i + 1 == parts.size())
                remember_folder(parent, found);
            found += "/" + entry_name(found, parts[i]);
        }
        return found;
    }

    std::optional<std::string> known_folder(const std::string& written) const
    {
        // Returns a copy, because another thread may empty the map as soon as the lock is gone.
        return folders_.with([&](const auto& folders) {
            auto found = folders.find(written);
            return found == folders.end() ? std::nullopt : std::optional(found->second);
        });
    }
    void remember_folder(const std::string& written, const std::string& found) const
    {
        auto folders = folders_.lock();
        if (folders->size() >= most_known_folders)
            folders->clear();
        folders->insert_or_assign(written, found);
    }

    Path pc_;
    mutable Guarded<std::shared_ptr<const Table>> table_;
    // The keys begin with the drive's resolved folder, so a letter that later points elsewhere
    // does not meet old entries.
    mutable Guarded<std::unordered_map<std::string, std::string>> folders_; // as written, as it lies there
};

}

Path pc_folder(const Path& home)
{
    // The first variable that is set and not empty wins, so PEXLO_PC goes before WINEPREFIX.
    for (const auto* name : {"PEXLO_PC", "WINEPREFIX"})
        if (const char* folder = std::getenv(name); folder && *folder)
            return folder;
    return home / ".wine";
}

std::shared_ptr<Drives> linux_drives(const Path& pc)
{
    return std::make_shared<LinuxDrives>(pc);
}

}
