#include <gmock/gmock.h>

#include "app/features.h"
#include "connection/connection.h"
#include "core/app_state.h"
#include "core/dispatch.h"
#include "platform/fake/fake_gamepads.h"
#include "platform/fake/fake_platform.h"
#include "platform/linux/services.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"
#include "windows/windows.h"

namespace pexlo {

// The program as it is after its start, without what runs in the background.
class AppTest : public testing::Test {
protected:
    AppTest() { add_commands(commands); }

    void start()
    {
        core.reset();
        auto system = pc.platform();
        system.children = linux_children();
        system.gamepads = std::make_shared<FakeGamepads>();
        core = std::make_unique<Core>(shell, system, std::make_shared<ManualClock>(), "1.2.3",
                                      pc.folders->data());
        ASSERT_TRUE(make_features(*core));
    }
    std::string call(std::string command, std::string arguments, std::string window = "main")
    {
        auto from = shell.find(window) ? shell.find(window) : *shell.open({.label = window});
        std::string answer;
        auto note = [&answer](std::string json) { answer = std::move(json); };
        Dispatch(commands, [this] {
            return core.get();
        }).handle({std::move(command), std::move(arguments), false, from, true, note, note});
        return answer;
    }

    FakeShell shell;
    FakeSystem pc;
    Commands commands;
    std::unique_ptr<Core> core;
};

TEST_F(AppTest, SettingsOutliveTheProgram)
{
    start();
    EXPECT_THAT(call("settings_set", R"({"settings": {"closeToTray": false, "launchAtStartup": null}})"),
                testing::HasSubstr(R"("launchAtStartup":true,"closeToTray":false)"));
    start();
    EXPECT_FALSE(core->app->settings.copy().closeToTray);

    // An older program did not know all of them.
    ASSERT_TRUE(core->store->kv_set("settings",
                                    R"({"launchAtStartup": false, "closeToTray": false, "friendToasts": false,
        "ratePrompts": false, "sharePresence": false, "onceKnown": 1})"));
    start();
    EXPECT_EQ(to_json(core->app->settings.copy()),
              R"({"launchAtStartup":false,"closeToTray":false,"friendToasts":false,"messageToasts":true,)"
              R"("ratePrompts":false,"sharePresence":false,"detectOtherGames":true,"onboarded":false,)"
              R"("phoneRemote":false,"discordPresence":false,"vaultFill":true})");
    ASSERT_TRUE(core->store->kv_set("settings", R"({"closeToTray": false})"));
    start();
    EXPECT_EQ(to_json(core->app->settings.copy()), to_json(Settings())) << "half of them are none";
}

TEST_F(AppTest, SigningOutTellsThePagesLastAndKeepsTheSettings)
{
    start();
    core->app->change_settings([](Settings& settings) { settings.closeToTray = false; });
    core->app->profile.set(Profile{.username = "ann"});
    core->app->rate_prompt.set(RatePrompt{.key = "STEAM:1"});
    shell.take_events();
    core->sign_out(SignOut::ByPerson);
    EXPECT_FALSE(core->app->profile.copy() || core->app->rate_prompt.copy());
    auto events = shell.take_events();
    ASSERT_GE(events.size(), 2U);
    EXPECT_EQ(events[events.size() - 2].name, "app:changed");
    EXPECT_EQ(events.back().name, "library:changed");
    start();
    EXPECT_FALSE(core->app->settings.copy().closeToTray);
}

TEST_F(AppTest, OnlyPagesOfTheServiceOpenInTheBrowser)
{
    start();
    EXPECT_EQ(call("open_on_pexlo", R"({"path": "/u/ann?tab=games#top"})"), "null");
    EXPECT_THAT(pc.opener->opened.copy(), testing::ElementsAre("https://pexlo.example/u/ann?tab=games#top"));
    for (const std::string& path : std::vector<std::string>{
             "", "u/ann", "//evil.example", "/a/../b", "/a\\\\b", "/a b", "/é", "/" + std::string(200, 'a')})
        EXPECT_EQ(call("open_on_pexlo", R"({"path": ")" + path + R"("})"), "\"rejected:400\"") << path;
    EXPECT_EQ(call("open_pairing_page", "{}"), "\"No code is showing.\"");
    EXPECT_EQ(pc.opener->opened.copy().size(), 1U);
}

TEST_F(AppTest, AWindowReadsItsPromptAsOftenAsItLikesAndClosingItIsAnAnswer)
{
    start();
    shell.on_window_event = [this](WindowEvent& event) { core->windows->handle(event); };
    core->windows->ask_for_rating({.key = "STEAM:1", .name = "Drumlin", .minutes = 90});
    for (int i = 0; i < 2; ++i)
        EXPECT_EQ(call("rate_prompt", "{}", "rate"),
                  R"({"key":"STEAM:1","game":null,"name":"Drumlin","minutes":90})");
    EXPECT_FALSE(core->windows->may_ask_for_rating()) << "one question at a time";
    shell.window("rate")->close();
    EXPECT_EQ(call("rate_prompt", "{}", "rate"), "null");

    core->app->pending_open.set({{"@ann", ""}});
    EXPECT_EQ(call("take_open_request", "{}"), R"(["@ann",""])");
    EXPECT_EQ(call("take_open_request", "{}"), "null");
}

}
