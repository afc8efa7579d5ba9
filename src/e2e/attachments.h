// What goes with a sealed message: files, whose keys this PC keeps by the file's id, and a game.
#pragma once

#include "e2e/state.h"

namespace pexlo {

// For a message that is about to be sealed.
Result<std::vector<SealedFile>> attached_files(Core& core, const std::vector<std::string>& ids);

// Of the files that an opened message names, those that the service lists for it too. Keeps their keys.
std::vector<ChatFile> receive_files(const Stay& stay, std::vector<SealedFile> named,
                                    const std::vector<std::string>& listed);

// For one list of messages: each game is asked for once.
class GameCards {
public:
    explicit GameCards(Core& core) : core_(core) {}

    std::optional<GameCard> fetch(const std::string& slug);

private:
    Core& core_;
    std::map<std::string, std::optional<GameCard>> fetched_;
};

}
