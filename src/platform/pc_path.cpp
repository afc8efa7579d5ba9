/*
 * Cuts and joins Windows paths as plain text, accepting both separators. The functions returning a
 * view point into the caller's text, which must outlive the result.
 */
#include "platform/pc_path.h"

#include <algorithm>

#include "base/text.h"

namespace pexlo {

namespace {

constexpr std::string_view separators = "\\/";

std::string_view without_end_separators(std::string_view path)
{
    // "C:\Games\\" becomes "C:\Games", but "C:\" stays, since "C:" alone would mean another
    // folder.
    while (path.size() > 1 && separators.find(path.back()) != separators.npos && path[path.size() - 2] != ':')
        path.remove_suffix(1);
    return path;
}

}

PcPath join(std::string_view folder, std::string_view rest)
{
    PcPath path(folder);
    if (!path.empty() && separators.find(path.back()) == separators.npos)
        path += '\\';
    path += rest;
    std::ranges::replace(path, '/', '\\');
    return path;
}

std::string_view parent_folder(std::string_view path)
{
    path = without_end_separators(path);
    auto cut = path.find_last_of(separators);
    if (cut == path.npos)
        return path.substr(0, 0);
    // For "C:\foo.exe" the cut is 2 after a colon, so the separator is kept: "C:\".
    bool drive = cut > 0 && path[cut - 1] == ':';
    return path.substr(0, drive || cut == 0 ? cut + 1 : cut);
}

std::string_view file_name(std::string_view path)
{
    path = without_end_separators(path);
    // The colon counts too: "C:foo" gives "foo".
    auto cut = path.find_last_of("\\/:");
    return cut == path.npos ? path : path.substr(cut + 1);
}

std::string_view file_stem(std::string_view path)
{
    auto name = file_name(path);
    auto dot = name.rfind('.');
    // A leading dot starts no extension: ".config" is all stem.
    return dot == name.npos || dot == 0 ? name : name.substr(0, dot);
}

std::string_view file_extension(std::string_view path)
{
    auto name = file_name(path);
    auto dot = name.rfind('.');
    return dot == name.npos || dot == 0 ? name.substr(name.size()) : name.substr(dot + 1);
}

std::string normalize_dir(std::string_view path)
{
    auto text = utf8_lossy(path);
    std::ranges::replace(text, '/', '\\');
    text = to_lower(text);
    // Works for "//?/C:/" too, as the slashes are already turned.
    if (text.starts_with("\\\\?\\"))
        text.erase(0, 4);
    // The end separator keeps "c:\games\" from being a prefix of "c:\games2\".
    if (!text.ends_with('\\'))
        text += '\\';
    return text;
}

}
