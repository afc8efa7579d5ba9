#include "files/downloads.h"

#include <algorithm>
#include <array>

#include <fmt/format.h>

#include "base/characters.h"
#include "base/random.h"
#include "base/text.h"
#include "platform/folders.h"

namespace pexlo {

namespace {

constexpr std::string_view could_run[] = {
    "exe", "msi", "msix",   "appx", "bat", "cmd", "com", "scr",         "ps1",      "psm1", "vbs", "vbe",
    "js",  "jse", "wsf",    "wsh",  "lnk", "url", "dll", "sys",         "jar",      "hta",  "reg", "pif",
    "cpl", "msc", "gadget", "inf",  "chm", "iso", "vhd", "application", "workflow", "scf",  "ink"};
// What a Linux desktop offers to start or install at a double click.
constexpr std::string_view could_run_here[] = {"desktop", "sh",  "run",     "appimage",
                                               "deb",     "rpm", "flatpak", "snap"};

// Names of devices on Windows, whatever follows their dot.
bool is_device(std::string_view stem)
{
    auto lower = ascii_lower(stem);
    if (lower == "con" || lower == "prn" || lower == "aux" || lower == "nul")
        return true;
    return lower.size() == 4 && (lower.starts_with("com") || lower.starts_with("lpt")) && lower[3] >= '1' &&
           lower[3] <= '9';
}

// Control characters, those that mean something in paths, and those that turn the direction of reading
// around.
bool is_unsafe(char32_t c)
{
    return is_control(c) || turns_direction(c) ||
           (c < 0x80 && std::string_view("<>:\"|?*").contains(static_cast<char>(c)));
}

std::string_view without_end(std::string_view text, std::string_view unwanted)
{
    return text.substr(0, text.find_last_not_of(unwanted) + 1);
}

struct FileName {
    std::string stem, extension;
};

std::optional<FileName> harmless(std::string_view name)
{
    name.remove_prefix(name.find_last_of("/\\") + 1); // npos + 1 is 0
    std::string kept;
    for (std::size_t position = 0; position < name.size();)
        if (auto character = next_char(name, position); !is_unsafe(character))
            append_char(kept, character);
    auto clean = without_end(trim(kept), ". ");

    auto dot = clean.rfind('.');
    if (dot == clean.npos || dot == 0)
        return std::nullopt;
    auto extension = ascii_lower(clean.substr(dot + 1));
    if (extension.empty() || extension.size() > 8 || !std::ranges::all_of(extension, is_ascii_alphanumeric) ||
        std::ranges::count(could_run, extension) || std::ranges::count(could_run_here, extension))
        return std::nullopt;
    auto stem = trim(first_chars(without_end(clean.substr(0, dot), ". "), 100));
    // A name holds 255 bytes at most: beside the stem a number, which may be a UUID, and the extension.
    for (std::size_t chars = 100; stem.size() > 200; --chars)
        stem = trim(first_chars(stem, chars));
    return FileName{stem.empty() || is_device(stem) ? "file" : std::string(stem), extension};
}

}

Result<Path> save_to_downloads(const Folders& folders, std::string_view name, std::string_view content,
                               std::string_view origin)
{
    auto file = harmless(name);
    if (!file)
        return word("unsafe");
    // "photo.png", "photo (1).png" and so on. Each is tried by making it: another program may be quicker.
    for (int number = 0; number <= 1000; ++number) {
        auto addition =
            number == 0 ? ""
                        : fmt::format(" ({})", number < 1000 ? std::to_string(number) : TRY(random_uuid()));
        auto path = folders.downloads() / fmt::format("{}{}.{}", file->stem, addition, file->extension);
        if (!TRY(create_file(path, content)))
            continue;
        folders.mark_as_downloaded(path, origin);
        return path;
    }
    return said("Every name for it is taken.");
}

}
