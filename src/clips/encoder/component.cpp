/*
 * Installs the downloaded archive of video programs and tells whether that very archive is the one
 * installed. The bytes are checked against the expected digest, unpacked into a folder beside the
 * real one and swapped in by renaming, so a half-unpacked folder does not stand under the real
 * name. A marker file with the digest is written last, and the check for an installation reads it
 * back.
 */
#include "clips/encoder/component.h"

#include <algorithm>
#include <memory>

#include <zip.h>

#include "base/digest.h"
#include "base/text.h"
#include "clips/clip_folder.h"

namespace pexlo {

namespace {

namespace fs = std::filesystem;

constexpr std::string_view marker = "component.sha256";
constexpr zip_uint64_t largest_file = 256 << 20;

struct CloseZip {
    void operator()(zip_t* zip) const { zip_discard(zip); }
    void operator()(zip_file_t* file) const { zip_fclose(file); }
};

auto not_written()
{
    return said("It could not be written to the disk.");
}

Result<std::unique_ptr<zip_t, CloseZip>> open_zip(std::string_view archive)
{
    // The zip reads straight from the caller's bytes and neither copies nor frees them, so
    // `archive` must outlive it. Once opened, the zip owns the source; only after a failure is it
    // freed here.
    auto* source = zip_source_buffer_create(archive.data(), archive.size(), 0, nullptr);
    if (auto* zip = source ? zip_open_from_source(source, ZIP_RDONLY, nullptr) : nullptr)
        return std::unique_ptr<zip_t, CloseZip>(zip);
    zip_source_free(source);
    return said("The download is not a zip.");
}

Result<Bytes> content_of(zip_t* zip, const zip_stat_t& entry)
{
    std::unique_ptr<zip_file_t, CloseZip> file(zip_fopen_index(zip, entry.index, 0));
    // An entry that claims more than the cap gets a buffer of the cap only, so the count read
    // differs from its size and it is refused. The comparison minds signs, so the -1 of a failed
    // read is caught too.
    Bytes content(std::min(entry.size, largest_file), '\0');
    if (!file || std::cmp_not_equal(zip_fread(file.get(), content.data(), content.size()), entry.size))
        return said("The download could not be unpacked.");
    return content;
}

Result<> unpack(const VideoComponent& component, std::string_view program, std::string_view archive,
                const Path& folder)
{
    if (!make_folder(folder))
        return said("The folder for it could not be made.");
    auto zip = TRY(open_zip(archive));
    for (zip_int64_t index = 0; index < zip_get_num_entries(zip.get(), 0); ++index) {
        zip_stat_t entry;
        if (zip_stat_index(zip.get(), static_cast<zip_uint64_t>(index), 0, &entry) != 0)
            return said("The download could not be read.");
        std::string_view name = entry.name;
        // Folders inside the archive are dropped: "a/bin/x" becomes "x". Without a separator npos
        // + 1 is 0, and the name stays whole.
        name.remove_prefix(name.find_last_of("/\\") + 1);
        if (std::ranges::find(component.files, name) == component.files.end())
            continue;
        if (!replace_file(folder / name, TRY(content_of(zip.get(), entry))))
            return not_written();
        if (std::error_code error; fs::permissions(folder / name, fs::perms::owner_all, error), error)
            return not_written();
    }
    if (!entry_at(folder / program))
        return said("The download did not hold the program.");
    if (!replace_file(folder / marker, component.sha256))
        return not_written();
    return {};
}

Result<> move_into_place(const Path& staging, const Path& folder)
{
    auto aside = Path(folder) += ".old";
    discard(aside);
    std::error_code error, ignored;
    // A first installation has no folder to set aside, so this error does not count; a real
    // obstacle shows in the next rename.
    fs::rename(folder, aside, ignored);
    if (fs::rename(staging, folder, error); error) {
        fs::rename(aside, folder, ignored);
        return said("It could not be moved into place.");
    }
    discard(aside);
    return {};
}

}

bool component_is_installed(const VideoComponent& component, std::string_view program, const Path& folder)
{
    return entry_at(folder / program) &&
           trim(read_file(folder / marker, 1024).value_or("")) == component.sha256;
}

Result<> unpack_component(const VideoComponent& component, std::string_view program, std::string_view archive,
                          const Path& folder)
{
    if (hex_lower(sha256(archive)) != component.sha256)
        return said("That download is not the file this version of Pexlo expects, so it was not used.");
    auto staging = Path(folder) += ".new";
    // Remains of an unpacking that was cut short would otherwise mix with the new files.
    discard(staging);
    auto result = unpack(component, program, archive, staging);
    if (result)
        result = move_into_place(staging, folder);
    discard(staging);
    return result;
}

}
