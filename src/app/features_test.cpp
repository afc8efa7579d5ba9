#include "app/features.h"

#include <gmock/gmock.h>

#include "core/command_table.h"

namespace pexlo {

// What a page may rely on is written in the tables; a function that takes something else is found here.
TEST(Features, CommandsAreWhatTheirTablesSay)
{
    Commands commands;
    add_commands(commands);
    for (const auto& [name, command] : commands.all()) {
        auto entry = command_table().find(name);
        ASSERT_NE(entry, command_table().end()) << name << " stands in no commands.tsv";
        EXPECT_EQ(command.mode == Commands::Mode::Sync ? "sync" : "async", entry->second.mode) << name;
        EXPECT_THAT(command.keys, testing::ElementsAreArray(entry->second.keys())) << name;
    }
}

}
