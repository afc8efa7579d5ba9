// What goes with a sealed message: files, whose keys this PC keeps by the file's id, and a game.
#pragma once

#include "e2e/state.h"

namespace pexlo {

// For a message that is about to be sealed.
Result<std::vector<SealedFile>> attached_files(Core& core, const std::vector<std::string>& ids);

// Of the files that an opened message names, those that the service lists for it too. Keeps their keys.
std::vector<ChatFile> receive_files(const Stay& stay, std::vector<SealedFile> named,
                                    const std::vector<std::string>& listed);

struct WantedGame {
    std::string slug;
    std::optional<GameCard>& card; // where it goes; one that cannot be had stays away
};
// For one list of messages. The service is asked for all of them side by side, and not again for some
// minutes.
void fetch_game_cards(const Stay& stay, const std::vector<WantedGame>& wanted);

}
