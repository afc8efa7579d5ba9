/*
 * Runs the Epic sign-in and import against a fake web, shell and system, with a real store and
 * library. The fixture prepares answers for an account that owns nothing, and each test replaces
 * those it is about. What the code did is then read from three places: the last "epic:state"
 * event, the rows in the store, and the requests that the fake web recorded.
 */
#include "library/epic_import.h"

#include <cstdlib>

#include <fmt/format.h>
#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "base/text.h"
#include "core/app_state.h"
#include "library/epic_sign_in.h"
#include "library/library.h"
#include "platform/fake/fake_platform.h"
#include "shell/fake/fake_shell.h"
#include "store/store.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Mixed case on purpose: the tests expect the code to come out in small letters.
constexpr auto code = "0123456789abcdef0123456789ABCDEF";
constexpr auto
    token = "POST https://account-public-service-prod.ol.epicgames.com/account/api/oauth/token",
    items = "GET https://library-service.live.use1a.on.epicgames.com/library/api/public/items",
    hours = "GET https://library-service.live.use1a.on.epicgames.com/library/api/public/playtime/account/"
            "me/all",
    kill = "DELETE https://account-public-service-prod.ol.epicgames.com/account/api/oauth/sessions/kill/"
           "secret%2Ftoken",
    names = "GET https://catalog-public-service-prod06.ol.epicgames.com/catalog/api/shared/namespace/ns/"
            "bulk/items";

// Has just the three fields that read_record requires. Without a sandboxType it counts as
// published, and the space "ue" makes it one that is not imported.
std::string record(std::string_view app, std::string_view item, std::string_view space = "ns")
{
    return to_json(std::map<std::string, std::string>{{"appName", std::string(app)},
                                                      {"catalogItemId", std::string(item)},
                                                      {"namespace", std::string(space)}});
}

// The path decides whether the item is a game: "applications" makes it one, "digitalextras" does
// not.
std::string catalogue_item(std::string_view title, std::string_view path = "applications")
{
    return fmt::format(R"({{"title":"{}","categories":[{{"path":"{}"}}]}})", title, path);
}

class EpicImportTest : public testing::Test {
protected:
    EpicImportTest()
    {
        // Set before any sign-in, as both are needed for epic_client to give a client.
        setenv("PEXLO_EPIC_CLIENT_ID", "client", 1);
        setenv("PEXLO_EPIC_CLIENT_SECRET", "secret", 1);
        core.app = std::make_shared<AppState>();
        http = make_fake_api(core);
        make_windows(core);
        EXPECT_TRUE(make_store(core));
        make_library(core);
        // Together these let an import succeed with no games. The slash in the token shows whether
        // close encodes it, as the address in kill expects.
        http->answer(token, R"({"access_token":"secret/token","account_id":"me"})");
        http->answer(items, R"({"records":[]})");
        http->answer(hours, "[]");
        http->answer(kill, "", 204);
    }
    ~EpicImportTest() override
    {
        // The environment belongs to the whole process, so what stayed set would reach the tests
        // that run after this one.
        unsetenv("PEXLO_EPIC_CLIENT_ID");
        unsetenv("PEXLO_EPIC_CLIENT_SECRET");
    }

    // What the page last heard of the import.
    EpicImportStatus state()
    {
        // Taking the events empties the shell's list. A second call with nothing new in between
        // therefore gives an empty stage, which some tests rely on.
        std::optional<EpicImportStatus> last;
        for (const auto& event : shell.take_events())
            if (event.name == "epic:state")
                last = from_json<EpicImportStatus>(event.payload).value();
        return last.value_or(EpicImportStatus{});
    }

    // Declared before core, which is built from both and has to be destroyed before them.
    FakeSystem system;
    FakeShell shell;
    // The pauses between requests pass by themselves.
    Core core{shell, system.platform(), std::make_shared<SystemClock>(), "1", system.folders->data()};
    std::shared_ptr<FakeHttp> http;
};

}

TEST_F(EpicImportTest, CodesAreRecognisedWhereTheStoreLeavesThem)
{
    auto lower = ascii_lower(code);
    std::string host = "https://pexlo-epic-code.invalid/";
    // The code may follow one slash or two on the made-up host, or be the "code" parameter of the
    // launcher's local address.
    for (const auto& address : {host + code, host + "/" + code,
                                std::string("http://localhost/launcher/authorized?x=1&code=") + code})
        EXPECT_EQ(epic_code_in_address(address), lower) << address;
    // Refused are a code that is too short, a foreign host, the right host named only behind a
    // "#", and an address without a code.
    for (const auto& address :
         {host + "123", "https://evil.test/" + std::string(code),
          "https://evil.test/#@pexlo-epic-code.invalid/" + std::string(code),
          std::string("https://localhost/launcher/authorized?code=0"), std::string("about:blank")})
        EXPECT_EQ(epic_code_in_address(address), std::nullopt) << address;
    // Text that a person pastes may be the store's whole JSON reply or a quoted code with blanks
    // and a semicolon; more words after the code make it invalid.
    EXPECT_EQ(epic_code_from_text(std::string("{\"authorizationCode\" : \"") + code + "\",\"sid\":null}"),
              lower);
    EXPECT_EQ(epic_code_from_text(std::string(" \"") + code + "\"; "), lower);
    EXPECT_EQ(epic_code_from_text(std::string(code) + " and more"), std::nullopt);
}

TEST_F(EpicImportTest, TheSignInWindowHandsOverOneCode)
{
    ASSERT_TRUE(core.library->epic.sign_in());
    EXPECT_EQ(state().stage, "signing-in");
    // No code has come yet, so closing the window counts as giving up.
    core.library->epic.sign_in_window_closed();
    EXPECT_EQ(state().stage, "cancelled");

    ASSERT_TRUE(core.library->epic.sign_in());
    auto window = shell.window(epic_window);
    EXPECT_THAT(window->options.outside_address,
                HasSubstr("/id/api/redirect%3FclientId%3Dclient%26responseType%3Dcode"));
    // A copy, because the import destroys the window while the test still calls this.
    auto may_navigate = window->options.may_navigate;
    EXPECT_TRUE(may_navigate("https://www.epicgames.com/id/login"));
    EXPECT_FALSE(may_navigate("com.launcher://x"));
    // Without its answer the import stays at its first request, so the checks below meet it while
    // it is busy.
    http->hold(token);
    // The answer is no, for this address is not there to be loaded: it only carries the code. The
    // second call must not start another import.
    EXPECT_FALSE(may_navigate(std::string("https://pexlo-epic-code.invalid/") + code));
    EXPECT_FALSE(may_navigate(std::string("https://pexlo-epic-code.invalid/") + code));
    EXPECT_EQ(http->await(token).http.body,
              "grant_type=authorization_code&code=" + ascii_lower(code) + "&token_type=eg1");
    // The window is gone before the token is asked for, as import destroys it first.
    EXPECT_EQ(shell.find(epic_window), nullptr);
    // Drops "signing-in" and "reading", so that an empty stage below proves that closing reported
    // nothing.
    shell.take_events();
    core.library->epic.sign_in_window_closed();
    EXPECT_EQ(state().stage, "") << "the import closed it";
    EXPECT_EQ(core.library->epic.sign_in().error().text(), "epic:busy");
    // Neither the repeated code nor the refused sign-in sent a request.
    EXPECT_TRUE(http->take_all().empty());
}

TEST_F(EpicImportTest, WithoutAClientThereIsNoSignIn)
{
    // The id is still set: one of the two alone is not enough.
    unsetenv("PEXLO_EPIC_CLIENT_SECRET");
    EXPECT_EQ(core.library->epic.sign_in().error().text(),
              "said:This build of Pexlo has no client id from Epic, so it cannot read Epic accounts.");
    EXPECT_EQ(shell.find(epic_window), nullptr);
}

TEST_F(EpicImportTest, OwnedGamesComeWithTheirHours)
{
    // Both pages name the same next cursor, so the import must stop after the second by itself.
    // The record with only an appName is dropped, and the one in "ue" is not imported.
    http->answer(items, [](const HttpRequest& request) {
        bool second = request.url.ends_with("cursor=next");
        auto records = second ? record("addon", "i3") + "," + record("lost", "i4")
                              : record("alpha", "i1") + "," + record("beta", "i2") + "," +
                                    record("tool", "i5", "ue") + R"(,{"appName":"half"})";
        return HttpAnswer{.status = 200,
                          .body =
                              R"({"responseMetadata":{"nextCursor":"next"},"records":[)" + records + "]}"};
    });
    // The titles are crossed: app "alpha" is called "beta" and app "beta" is called "Alpha". Order
    // by title and order by app thus differ. "i4" is left out, so "lost" has no name.
    http->answer(names, "{\"i1\":" + catalogue_item("beta") + ",\"i2\":" + catalogue_item("Alpha") +
                            ",\"i3\":" + catalogue_item("Addon", "digitalextras") + "}");
    // 3600 seconds make 60 minutes, while 59 make none, so only one game has hours. "unknown" has
    // neither a record nor a place in the cache.
    http->answer(hours, R"([{"artifactId":"alpha","totalTime":3600},{"artifactId":"beta","totalTime":59},
                            {"artifactId":"unknown","totalTime":600}])");
    core.library->epic.import(code);
    // The two games are "alpha" and "beta", the unnamed ones "lost" and "unknown". "addon" has a
    // title but is no game, so it appears in neither number.
    EXPECT_EQ(
        to_json(state()),
        R"({"stage":"done","summary":{"games":2,"withHours":1,"hoursRead":true,"unnamed":2},"error":null})");

    auto games = core.store->library_games().value();
    ASSERT_EQ(games.size(), 2u);
    EXPECT_EQ(games[0].name, "Alpha");
    EXPECT_EQ(games[1].key, "EPIC:alpha");
    EXPECT_EQ(games[1].earlier_minutes, 60);
    EXPECT_THAT(core.store->kv_get("epic_import").value(), HasSubstr("\"games\":2"));
    auto asked = http->take_all();
    EXPECT_EQ(asked.back().request, kill) << "the store's session is over";
    EXPECT_EQ(std::ranges::count(asked, items, [](const auto& each) { return each.request; }), 2);
}

TEST_F(EpicImportTest, FailuresAreNamedAndLeaveNothing)
{
    struct Case {
        const char* request;
        int status;
        const char *body, *error;
    };
    // The first four fail while the session is being opened, the last two after it, when there is
    // a session to close.
    for (auto [request, status, body, error] : {
             Case{token, 400, "", "epic:bad-code"},
             {token, 503, "", "epic:offline"},
             {token, 403, "", "epic:refused:403"},
             {token, 200, "{}", "epic:unexpected"},
             {items, 200, "[]", "epic:unexpected"},
             {items, 500, "", "epic:offline"},
         }) {
        // An earlier case may have replaced the token's answer, so it is put back before the case
        // sets its own.
        http->answer(token, R"({"access_token":"secret/token","account_id":"me"})");
        http->answer(request, body, status);
        core.library->epic.import(code);
        EXPECT_EQ(to_json(state()),
                  fmt::format(R"({{"stage":"failed","summary":null,"error":"{}"}})", error));
        EXPECT_EQ(core.store->kv_get("epic_import"), std::nullopt);
    }
    // The last case failed at the records with a session open, and that session was still ended.
    EXPECT_EQ(http->take_all().back().request, kill) << "also after a failure";
    http->answer(items, R"({"records":[]})");
    // Signs out in the middle of the import: after import_games has noted the account, but before
    // write_for is called with it. The games already read must then not be written.
    http->answer(hours, [&](const HttpRequest&) {
        core.library->forget_account(SignOut::ByPerson);
        return HttpAnswer{.status = 200, .body = "[]"};
    });
    core.library->epic.import(code);
    EXPECT_EQ(state().error, "unpaired") << "the account left meanwhile";
    EXPECT_EQ(core.store->kv_get("epic_import"), std::nullopt);
    // Text without a code fails before busy_ is set and before anything is sent.
    core.library->epic.import("no code");
    EXPECT_EQ(state().error, "epic:bad-code");
}

}
