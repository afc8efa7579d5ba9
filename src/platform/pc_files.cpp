/*
 * Translates Windows paths through Drives and then asks the real file system; a path without a
 * native counterpart gives false, nothing or an empty list.
 */
#include "platform/pc_files.h"

#include "base/files.h"
#include "base/text.h"

namespace pexlo {

bool is_folder(const Drives& drives, std::string_view path)
{
    auto native = drives.to_native(path);
    // Taking an error code keeps the check from throwing; a failure gives false.
    std::error_code error;
    return native && std::filesystem::is_directory(*native, error);
}

bool is_file(const Drives& drives, std::string_view path)
{
    auto native = drives.to_native(path);
    std::error_code error;
    return native && std::filesystem::is_regular_file(*native, error);
}

std::vector<std::string> names_in(const Drives& drives, std::string_view folder)
{
    std::vector<std::string> names;
    auto native = drives.to_native(folder);
    std::error_code error;
    if (!native)
        return names;
    // An error ends the walk but keeps the names gathered so far. Their order is whatever the file
    // system gives.
    for (std::filesystem::directory_iterator entry(*native, error), end; !error && entry != end;
         entry.increment(error))
        names.push_back(utf8_lossy(entry->path().filename().native()));
    return names;
}

std::optional<std::string> read_file(const Drives& drives, std::string_view path, std::size_t limit)
{
    auto native = drives.to_native(path);
    return native ? read_file(*native, limit) : std::nullopt;
}

std::optional<std::string> read_small_text(const Drives& drives, std::string_view path)
{
    auto text = read_file(drives, path, 4096);
    // Text that is not valid UTF-8 is dropped whole.
    return text && is_utf8(*text) ? text : std::nullopt;
}

}
