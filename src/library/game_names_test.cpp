#include "library/game_names.h"

#include <gtest/gtest.h>

namespace pexlo {

TEST(GameNames, FoldersAndProductsBecomeNames)
{
    struct Case {
        const char *text, *name;
    };
    for (auto [text, name] : {
             Case{"Cool_Game_v1_2", "Cool Game"},
             {"super.game.x64", "Super Game"},
             {"Best Game (Early Access) [GOG]", "Best Game"},
             {"Game-CODEX", "Game"},
             {"Half-Life", "Half-Life"},
             {"Half-Life 2", "Half-Life 2"},
             {"Thing v1.2.3 build1234 portable", "Thing"},
             {"2048", "2048"},
             {"élan vital", "Élan Vital"},
             {"(all)", ""},
             {"v1.0.4", ""},
         })
        EXPECT_EQ(title_case_if_lower(tidy_program_name(text)), name) << text;
}

TEST(GameNames, Slugs)
{
    EXPECT_EQ(slugify("Cool Game: Remastered!"), "cool-game-remastered");
    EXPECT_EQ(slugify("Ökonomie №5"), "ökonomie-5");
    EXPECT_EQ(slugify("!?"), "");
    EXPECT_EQ(slugify(std::string(200, 'x')).size(), 100u);
}

}
