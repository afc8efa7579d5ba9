#include "app/features.h"

#include <gmock/gmock.h>

#include "core/command_table.h"
#include "setup/setup_run.h"

namespace pexlo {

TEST(Features, EveryCommandOfTheTablesHasABody)
{
    Commands program, installer;
    add_commands(program);
    add_setup_commands(installer);
    for (const auto& [name, row] : command_table()) {
        bool for_installer = row.windows == std::vector<std::string_view>{"setup"};
        EXPECT_TRUE((for_installer ? installer : program).find(name)) << name;
    }
}

// Registering refuses a command without a row, or whose function is not what its row says.
TEST(Features, CommandsAreWhatTheirTablesSay)
{
    Commands commands;
    add_commands(commands);
    EXPECT_EQ(commands.find("app_state")->mode, Commands::Mode::Sync);
    EXPECT_EQ(commands.find("unpair")->mode, Commands::Mode::Async);
    EXPECT_DEATH(commands.add("no_such_command", [] {}), "stands in no commands.tsv");
    EXPECT_DEATH(Commands().add("open_on_pexlo", [] {}),
                 "its row names 1 arguments, and its function takes 0");
    EXPECT_DEATH(Commands().add("open_on_pexlo", [](bool) {}),
                 R"(its row says "path: string", and its function takes "boolean")");
    EXPECT_DEATH(Commands().add("open_on_pexlo", [](std::string path) { return path; }),
                 R"(its row says that it answers "null", and its function answers "string")");
}

}
