#include "core/commands.h"

#include <gmock/gmock.h>

#include "core/command_table.h"
#include "core/dispatch.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"

namespace pexlo {

namespace {

struct Sum {
    int value = 0;
    std::string who;
    RECORD(Sum, value, who)
};

Result<Sum> rate(Core&, const WindowPtr& window, std::string slug, std::int32_t value)
{
    if (slug == "missing")
        return rejected(404);
    return Sum{value, window->label()};
}

// Answers with the last of its optional arguments.
std::optional<bool> share(std::string, std::string, std::shared_ptr<Channel> frames, bool,
                          std::shared_ptr<Channel>, std::optional<bool>, std::optional<bool>,
                          std::optional<bool> encoded)
{
    frames->send_text("1");
    return encoded;
}

// One window's page that calls commands, as a page of the program does.
class CommandsTest : public testing::Test {
protected:
    CommandsTest()
    {
        // Under names of the real table, whose permissions hold.
        commands.add("rate_game", rate);
        commands.add(
            "set_status", +[](Core&, std::string slug, std::optional<std::string>) { return slug; });
        commands.add("share_start", share);
        commands.add(
            "settings_set", +[](Sum sum) { return sum; });
        main = *shell.open({.label = "main"});
    }

    std::string call(std::string command, std::string arguments, bool bytes = false)
    {
        std::string answer;
        auto note = [&answer](std::string json) { answer += json; };
        dispatch.handle({command, arguments, bytes, main, own_page, note, note});
        core.reset(); // waits for what runs beside the window thread
        core = make_core();
        return answer;
    }
    std::unique_ptr<Core> make_core()
    {
        return std::make_unique<Core>(shell, Platform(), std::make_shared<ManualClock>(), "1", Path());
    }

    FakeShell shell;
    Commands commands;
    std::unique_ptr<Core> core = make_core();
    Dispatch dispatch{commands, [this] { return core.get(); }};
    WindowPtr main;
    bool own_page = true;
};

}

TEST_F(CommandsTest, EveryCallGetsItsOneAnswer)
{
    struct Case {
        const char *command, *arguments, *answer;
    };
    for (
        auto [command, arguments, answer] : {
            Case{"rate_game", R"({"slug":"a","value":4,"other":[]})", R"({"value":4,"who":"main"})"},
            {"rate_game", R"({"slug":"missing","value":4})", R"("rejected:404")"},
            {"rate_game", R"({"value":4})",
             R"("invalid args `slug` for command `rate_game`: command rate_game missing required key slug")"},
            {"rate_game", R"([])",
             R"("invalid args `slug` for command `rate_game`: command rate_game missing required key slug")"},
            {"rate_game", R"({"slug":"a","value":4.0})",
             R"("invalid args `value` for command `rate_game`: invalid type: floating point number, expected i32")"},
            {"set_status", R"({"slug":"é\n"})", R"("é\n")"},
            {"settings_set", R"({"settings":{"value":"x","who":"a","value":2}})", R"({"value":2,"who":"a"})"},
            {"share_start", R"({"id":"","quality":"","frames":"7"})",
             R"("invalid channel value `7`, expected a string in the `__CHANNEL__:ID` format")"},
            {"Rate_game", "{}", R"("Command Rate_game not allowed by ACL")"},
            {"call_answer", "{}", R"("Command call_answer not allowed by ACL")"},
            {"vault_list", "{}", R"("Command vault_list not found")"},
        })
        EXPECT_EQ(call(command, arguments), answer) << command << arguments;
    std::string sharing =
        R"({"id":"","quality":"","frames":"__CHANNEL__:7","withSound":false,"sound":"__CHANNEL__:8")";
    EXPECT_EQ(call("share_start", sharing + "}"), "null");
    EXPECT_THAT(shell.channels["__CHANNEL__:7"]->messages.copy(), testing::ElementsAre("1"));
    EXPECT_EQ(call("share_start", sharing + R"(,"encoded":null})"), "null");
    EXPECT_EQ(call("share_start", sharing + R"(,"encoded":true})"), "true");
    EXPECT_THAT(call("rate_game", "bytes", true), testing::HasSubstr("used a bytes payload"));

    own_page = false;
    EXPECT_EQ(call("rate_game", R"({"slug":"a","value":4})"), R"("Command rate_game not allowed by ACL")");
}

TEST_F(CommandsTest, NothingRunsBeforeTheProgramIsSetUp)
{
    Dispatch early(commands, [] { return nullptr; });
    std::string answer;
    auto note = [&answer](std::string json) { answer = json; };
    early.handle({"rate_game", R"({"slug":"a","value":4})", false, main, true, note, note});
    EXPECT_THAT(answer, testing::HasSubstr("state not managed for field `core` on command `rate_game`"));
}

TEST_F(CommandsTest, PagesListenAndMoveTheirWindow)
{
    EXPECT_EQ(call("plugin:event|listen", R"({"event":"app:changed"})"), "null");
    EXPECT_THAT(shell.window("main")->listening, testing::ElementsAre("app:changed"));
    EXPECT_EQ(call("plugin:window|toggle_maximize", "{}"), "null");
    EXPECT_TRUE(main->maximized());
    EXPECT_EQ(call("plugin:window|start_resize_dragging", R"({"direction":"North"})"),
              R"("Command plugin:window|start_resize_dragging not allowed by ACL")");
}

TEST(CommandTable, LabelsMatchWhole)
{
    for (auto [pattern, label] : {std::pair("main", "main"), {"chat-*", "chat-sam"}, {"chat-*", "chat-"}})
        EXPECT_TRUE(matches_label(pattern, label)) << pattern << label;
    for (auto [pattern, label] :
         {std::pair("main", "main2"), {"chat-*", "chat"}, {"overlay", "overlay-voice"}})
        EXPECT_FALSE(matches_label(pattern, label)) << pattern << label;
}

}
