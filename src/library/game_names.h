// From the names that programs and folders bear to the names that people know games by.
#pragma once

#include <string>
#include <string_view>

namespace pexlo {

// "Game-CODEX" is "Game", "Cool_Game_v1_2" is "Cool Game": without versions, brackets and technical words.
std::string tidy_program_name(std::string_view text);

// "super game" is "Super Game"; a text with a capital letter stays as it is.
std::string title_case_if_lower(std::string_view text);

// "Cool Game: Remastered!" is "cool-game-remastered": letters and digits of every script, at most 100
// characters.
std::string slugify(std::string_view text);

}
