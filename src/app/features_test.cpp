#include "app/features.h"

#include <gmock/gmock.h>

#include "core/command_table.h"

namespace pexlo {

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
