#include "connection/upkeep.h"

#include "connection/connection_fixture.h"

namespace pexlo {

namespace {

class UpkeepTest : public ConnectionTest {
protected:
    UpkeepTest()
    {
        core->app->update_check_wanted.listen([this] { ++update_checks; });
        service->answer(
            "GET /profile",
            R"({"username":"sam","displayName":"Sam","avatarUrl":null,"rated":1,"library":2,"followers":3})");
        begin_upkeep(*core);
        // Two jobs sleep at any time: the one that reads the profile waits for the launchers afterwards.
        pass(Seconds(8), 2);
        clock->await_sleepers(2);
    }

    std::atomic<int> update_checks = 0;
};

}

TEST_F(UpkeepTest, RefreshesTheProfileOnceAndLooksForUpdates)
{
    EXPECT_EQ(core->app->profile.copy()->displayName, "Sam");
    EXPECT_EQ(update_checks, 0);
    pass(Seconds(12), 2);
    clock->await_sleepers(2);
    EXPECT_EQ(update_checks, 1);
    pass(Minutes(20), 2);
    clock->await_sleepers(2);
    EXPECT_EQ(update_checks, 2);
    EXPECT_EQ(service->take_all().size(), 1u);
}

}
