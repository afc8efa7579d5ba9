#include "autofill/autofill.h"

#include "autofill/fake_browser.h"
#include "vault/vault_fixture.h"

namespace pexlo {

namespace {

constexpr ProcessId pexlo_itself = 1, chromium = 7, editor = 8, steam = 9;

class AutofillTest : public FakeDesk, public VaultFixture, public testing::Test {
protected:
    AutofillTest() : VaultFixture([this](Platform& system) { add_to(system); })
    {
        make_autofill(core);
        pc.processes->add(chromium, "Z:\\usr\\lib\\chromium\\chromium");
        pc.processes->add(editor, "Z:\\usr\\bin\\editor");
        pc.processes->add(steam, "C:\\Steam\\SteamWebHelper.exe");
        pc.desktop->foreground = chromium;
        bank = save({{"title", "Bank"}, {"url", "bank.example"}, {"username", "me"}});
        shop =
            save({{"title", "Shop"}, {"url", "shop.example/door"}, {"username", "me"}, {"password", "pw"}});
    }

    // Whose logins the window shows after that many polls.
    std::string offered(int polls = 1)
    {
        while (polls-- > 0)
            core.autofill->poll();
        auto card = core.autofill->card();
        return !shell.find("vault-fill") ? "nothing"
                                         : card.value().launcher + (card->locked ? ", locked" : "");
    }

    std::string bank, shop;
};

}

TEST_F(AutofillTest, TheOfferFollowsTheFormInFront)
{
    EXPECT_EQ(offered(), "bank.example");
    pc.desktop->foreground = pexlo_itself;
    EXPECT_EQ(offered(5), "bank.example");
    pc.desktop->foreground = chromium;
    browser->page.address = "shop.example/door/1";
    EXPECT_EQ(offered(), "shop.example");

    core.autofill->dismiss();
    EXPECT_EQ(offered(3), "nothing");
    pc.desktop->foreground = editor;
    offered(2);
    pc.desktop->foreground = chromium;
    EXPECT_EQ(offered(), "shop.example");

    browser->page.address = "shop.example/basket";
    EXPECT_EQ(offered(), "shop.example");
    EXPECT_EQ(offered(), "nothing");

    vault->lock();
    browser->page.address = "unknown.example/login";
    EXPECT_EQ(offered(), "nothing");
    browser->page.address = "bank.example/login";
    EXPECT_EQ(offered(), "bank.example, locked");
    core.sign_out(SignOut::ByPerson); // The next account is not told where this one has logins.
    EXPECT_EQ(offered(), "nothing");
    core.app->change_settings([](Settings& settings) { settings.vaultFill = false; });
    EXPECT_EQ(offered(0), "nothing");
    EXPECT_EQ(offered(), "nothing");
}

TEST_F(AutofillTest, LooksWhenABrowserComesToTheFrontAndWhileItStaysThere)
{
    auto host = [&] { return core.autofill->card().value_or(FillCard()).launcher; };
    pc.desktop->foreground = editor;
    begin_autofill(core);
    clock->await_sleepers(1);
    pc.desktop->foreground = chromium;
    pc.desktop->front_changed();
    clock->await_sleepers(1);
    EXPECT_EQ(host(), "bank.example");
    browser->page.address = "shop.example/door";
    clock->advance(Milliseconds(1500));
    clock->await_sleepers(1);
    EXPECT_EQ(host(), "shop.example");
}

TEST_F(AutofillTest, OnlyASignInPageKeepsTheVaultAwake)
{
    clock->advance(Minutes(4));
    offered();
    clock->advance(Minutes(4));
    EXPECT_FALSE(vault->lock_if_idle());
    browser->page.address = "bank.example/news";
    offered();
    clock->advance(Minutes(1));
    EXPECT_TRUE(vault->lock_if_idle());
}

TEST_F(AutofillTest, FillsOnlyALoginOfTheOfferedSite)
{
    EXPECT_EQ(outcome(core.autofill->fill(bank, false)), "said:The sign-in window is gone.");
    offered();
    EXPECT_EQ(outcome(core.autofill->fill(shop, false)), "said:That login is not for bank.example.");
    EXPECT_THAT(outcome(core.autofill->fill(bank, false)),
                testing::StartsWith("said:This login has no password"));
    pc.desktop->foreground = editor;
    EXPECT_EQ(outcome(core.autofill->fill(bank, false)),
              "said:Another window came to the front, so nothing was typed.");
    vault->lock();
    EXPECT_EQ(outcome(core.autofill->fill(bank, false)), "said:That login is not for bank.example.");
}

TEST_F(AutofillTest, KnowsSteamsSignInWindow)
{
    struct {
        ProcessId process;
        std::string kind, title;
        std::uint32_t width, user;
        bool found;
    } cases[] = {
        {steam, "SDL_app", "Sign in to Steam", 300, 5, true},
        {steam, "steam", "Bei Steam anmelden", 420, 0, true},
        {steam, "steam", "Bei Steam anmelden", 419, 0, false},
        {steam, "steam", "Friends", 900, 5, false},
        {steam, "steam", " Steam ", 900, 0, false},
        {steam, "other", "Sign in to Steam", 900, 0, false},
        {editor, "steam", "Sign in to Steam", 900, 0, false},
    };
    for (const auto& each : cases) {
        screens->state.lock()->windows = {{.title = each.title,
                                           .process = each.process,
                                           .area = {0, 0, {each.width, 320}},
                                           .window_class = each.kind}};
        pc.registry->texts["software\\valve\\steam\\activeprocess\\activeuser"] = std::to_string(each.user);
        EXPECT_EQ(find_steam_sign_in(core.system).has_value(), each.found) << "case " << &each - cases;
    }
}

}
