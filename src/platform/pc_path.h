// Paths of the PC are Windows texts everywhere inside the program ("C:\Games\Foo\foo.exe"); only `Drives`
// translates them. These functions know their parts; they never look at a disk.
#pragma once

#include <string>
#include <string_view>

namespace pexlo {

using PcPath = std::string;

PcPath join(std::string_view folder, std::string_view rest);
std::string_view parent_folder(std::string_view path);  // "C:\Games" of "C:\Games\foo.exe"; "C:\" of itself
std::string_view file_name(std::string_view path);      // "foo.exe"
std::string_view file_stem(std::string_view path);      // "foo"
std::string_view file_extension(std::string_view path); // "exe"

// "C:/Games" and "\\?\c:\games\" alike become "c:\games\": comparable, and a prefix of all that lies inside.
std::string normalize_dir(std::string_view path);

}
