// The folders in which clips and screenshots are looked for, and what is found in them.
#pragma once

#include <map>

#include "base/files.h"
#include "platform/platform.h"
#include "records/clips.h"

namespace pexlo {

struct ClipSource {
    // What tells a file's game.
    enum class Naming { Nothing, FirstFolder, ParentFolder, FileName, SteamApp };

    std::string id, label; // all of Steam's accounts are "steam"
    Path folder;
    Naming naming{};
    bool custom = false;
};

// Of two that hold the same file, the earlier lists it.
std::vector<ClipSource> clip_sources(const Platform& system, const Path& own_folder,
                                     const std::vector<std::string>& custom);
std::string custom_source_id(std::string_view folder);

using SteamNames = std::map<std::string, std::string, std::less<>>; // by app id

struct FoundClip {
    std::string path;
    ClipRow row; // with what the file itself tells
};

// Four folders deep and 30,000 files at most. Links are not followed.
std::vector<FoundClip> find_clips(const ClipSource& source, const SteamNames& steam_names);

}
