#include "core/commands.h"

#include <gmock/gmock.h>

#include "core/command_table.h"
#include "core/dispatch.h"
#include "platform/fake/fake_platform.h"
#include "records/overlay.h"
#include "records/people.h"
#include "records/share.h"
#include "shell/fake/fake_shell.h"

namespace pexlo {

namespace {

Result<ActivityPage> feed(Core&, const WindowPtr& window, std::string scope, std::int32_t page)
{
    if (scope == "missing")
        return rejected(404);
    return ActivityPage{.page = page, .more = window->label() == "main"};
}

std::vector<BoundKey> bind(std::vector<KeyBinding> keys, std::optional<bool>)
{
    return {{.action = keys[0].action, .key = keys[0].key}};
}

// Answers with the last of its optional arguments.
ShareStarted share(std::string, std::string, std::shared_ptr<Channel> frames, bool, std::shared_ptr<Channel>,
                   std::optional<bool>, std::optional<bool>, std::optional<bool> encoded)
{
    frames->send_text("1");
    return {.encoded = encoded.value_or(false)};
}

// One window's page that calls commands, as a page of the program does.
class CommandsTest : public testing::Test {
protected:
    CommandsTest()
    {
        // Under names of the real table, whose types and permissions hold.
        commands.add("activity_feed", feed);
        commands.add(
            "clips_thumb", +[](Core&, std::string id, std::optional<std::int32_t>) {
                if (id == "a loop")
                    throw std::system_error(std::make_error_code(std::errc::too_many_symbolic_link_levels));
                return id;
            });
        commands.add("share_start", share);
        commands.add("keybinds_set", bind);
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
            Case{"activity_feed", R"({"scope":"a","page":4,"other":[]})",
                 R"({"items":[],"page":4,"more":true})"},
            {"activity_feed", R"({"scope":"missing","page":4})", R"("rejected:404")"},
            {"activity_feed", R"({"page":4})",
             R"("invalid args `scope` for command `activity_feed`: command activity_feed missing required key scope")"},
            {"activity_feed", R"([])",
             R"("invalid args `scope` for command `activity_feed`: command activity_feed missing required key scope")"},
            {"activity_feed", R"({"scope":"a","page":4.0})",
             R"("invalid args `page` for command `activity_feed`: invalid type: floating point number, expected i32")"},
            {"clips_thumb", R"({"id":"é\n"})", R"("é\n")"},
            {"clips_thumb", R"({"id":"a loop"})",
             R"("said:The system would not do that: Too many levels of symbolic links.")"},
            {"keybinds_set", R"({"bindings":[{"key":"F8","action":"mute","key":"F9"}]})",
             R"([{"action":"mute","key":"F9","error":null}])"},
            {"share_start", R"({"id":"","quality":"","frames":"7"})",
             R"("invalid channel value `7`, expected a string in the `__CHANNEL__:ID` format")"},
            {"Activity_feed", "{}", R"("Command Activity_feed not allowed by ACL")"},
            {"call_answer", "{}", R"("Command call_answer not allowed by ACL")"},
            {"vault_list", "{}", R"("Command vault_list not found")"},
        })
        EXPECT_EQ(call(command, arguments), answer) << command << arguments;
    std::string sharing =
        R"({"id":"","quality":"","frames":"__CHANNEL__:7","withSound":false,"sound":"__CHANNEL__:8")";
    std::string not_encoded = R"({"sound":false,"raw":false,"encoded":false})";
    EXPECT_EQ(call("share_start", sharing + "}"), not_encoded);
    EXPECT_THAT(shell.channels["__CHANNEL__:7"]->messages.copy(), testing::ElementsAre("1"));
    EXPECT_EQ(call("share_start", sharing + R"(,"encoded":null})"), not_encoded);
    EXPECT_THAT(call("share_start", sharing + R"(,"encoded":true})"),
                testing::HasSubstr(R"("encoded":true)"));
    EXPECT_THAT(call("activity_feed", "bytes", true), testing::HasSubstr("used a bytes payload"));

    own_page = false;
    EXPECT_EQ(call("activity_feed", R"({"scope":"a","page":4})"),
              R"("Command activity_feed not allowed by ACL")");
}

TEST_F(CommandsTest, NothingRunsBeforeTheProgramIsSetUp)
{
    Dispatch early(commands, [] { return nullptr; });
    std::string answer;
    auto note = [&answer](std::string json) { answer = json; };
    early.handle({"activity_feed", R"({"scope":"a","page":4})", false, main, true, note, note});
    EXPECT_THAT(answer, testing::HasSubstr("state not managed for field `core` on command `activity_feed`"));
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
