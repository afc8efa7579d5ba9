// One reader a launcher: the games that it has installed, and whether it is on this PC at all. Steam has more
// to tell: steam.h.
#pragma once

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/platform.h"
#include "platform/registry.h"
#include "store/game_key.h"

namespace pexlo {

std::vector<ScannedGame> scan_epic_manifests(const Platform& system);
std::vector<ScannedGame> scan_gog(const Platform& system);
std::vector<ScannedGame> scan_ubisoft(const Platform& system);
std::vector<ScannedGame> scan_ea(const Platform& system);
std::vector<ScannedGame> scan_riot(const Platform& system);
std::vector<ScannedGame> scan_battlenet(const Platform& system);
std::vector<ScannedGame> scan_xbox(const Platform& system);

bool steam_present(const Platform& system);
bool epic_present(const Platform& system);
bool gog_present(const Platform& system);
bool ubisoft_present(const Platform& system);
bool ea_present(const Platform& system);
bool riot_present(const Platform& system);
bool battlenet_present(const Platform& system);
bool xbox_present(const Platform& system);

// A key below the machine's "Software". Launchers are 32-bit programs, so their own view of it counts
// wherever it holds the key; 64-bit programs have the other one.
class SoftwareKey {
public:
    static std::optional<SoftwareKey> open(const Platform& system, std::string_view path);

    std::string_view name() const; // the last part of its path
    std::vector<SoftwareKey> subkeys() const;
    std::optional<std::string>
    text(std::string_view value) const; // trimmed; none when there is none or it is blank

private:
    SoftwareKey(const Registry& registry, std::string path) : registry_(&registry), path_(std::move(path)) {}

    const Registry* registry_;
    std::string path_;
};

// Where launchers keep what all users of the PC share.
inline constexpr std::string_view program_data_dir = "C:\\ProgramData";

// Shows the content of each file of a folder whose name is wanted and that is no larger than the limit.
void read_files_in(const Platform& system, std::string_view folder, bool (*is_wanted)(std::string_view name),
                   std::size_t limit, const std::function<void(std::string_view content)>& visit);

// A folder as launchers write it, without white space around it and slashes behind it.
PcPath tidy_folder(std::string_view text);

// The lower-case name of the program that a path names, if it names one.
std::vector<std::string> exe_name_of(std::string_view path);

}
