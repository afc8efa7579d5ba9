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

// Registering refuses a command without a row, or whose function takes other arguments than its row names.
TEST(Features, CommandsAreWhatTheirTablesSay)
{
    Commands commands;
    add_commands(commands);
    EXPECT_EQ(commands.find("app_state")->mode, Commands::Mode::Sync);
    EXPECT_EQ(commands.find("unpair")->mode, Commands::Mode::Async);
    EXPECT_DEATH(commands.add("no_such_command", [] {}), "stands in no commands.tsv");
    EXPECT_DEATH(Commands().add("open_on_pexlo", [] {}), "another number of keys");
}

}
