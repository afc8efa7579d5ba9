// How the whole program names a game: by where it comes from and by the identifier that it has there.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "platform/pc_path.h"
#include "records/app.h"

namespace pexlo {

// "STEAM:730"
std::string game_key(GameSource source, std::string_view external_id);

// As the history spells it; an unknown word is Manual.
GameSource stored_source(std::string_view text);

// Games that the shop installed: "MANUAL:pexlo-store-" and the shop's identifier.
inline constexpr std::string_view shop_game_prefix = "MANUAL:pexlo-store-";

// The name to show, where a launcher's own one would puzzle people.
std::string display_name_for(GameSource source, std::string_view external_id, std::string_view name);

// A game as it was found on this PC.
struct ScannedGame {
    std::string external_id, name;
    PcPath install_dir;                 // empty for a game that is owned but not installed
    std::vector<std::string> exe_names; // lower-case file names of its programs, where they are known
    GameSource source{};

    std::string key() const { return game_key(source, external_id); }
};

using SharedGame = std::shared_ptr<const ScannedGame>;

}
