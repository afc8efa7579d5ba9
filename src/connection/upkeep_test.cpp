/*
 * Checks that the upkeep job reads the profile a single time; the fixture starts it and passes its
 * eight seconds before the test begins.
 */
#include "connection/upkeep.h"

#include "connection/connection_fixture.h"

namespace pexlo {

namespace {

class UpkeepTest : public ConnectionTest {
protected:
    UpkeepTest()
    {
        service->answer(
            "GET /profile",
            R"({"username":"sam","displayName":"Sam","avatarUrl":null,"rated":1,"library":2,"followers":3})");
        begin_upkeep(*core);
        // The job that reads the profile waits for the launchers afterwards.
        pass(Seconds(8), 1);
        clock->await_sleepers(1);
    }
};

}

TEST_F(UpkeepTest, RefreshesTheProfileOnce)
{
    EXPECT_EQ(core->app->profile.copy()->displayName, "Sam");
    // Twenty more minutes add no request to the one from the start.
    pass(Minutes(20), 1);
    clock->await_sleepers(1);
    EXPECT_EQ(service->take_all().size(), 1u);
}

}
