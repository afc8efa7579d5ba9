#include "autofill/sites.h"

#include <gtest/gtest.h>

namespace pexlo {

TEST(Sites, FindsTheHostThatAnAddressReallyLeadsTo)
{
    for (auto [address, host] : std::vector<std::pair<std::string, std::string>>{
             {" HTTPS://me:secret@Www.Bank.example:8443/Login?x#y ", "www.bank.example"},
             {"www.www.bank.example", "bank.example"},
             {"xn--bnk-qla.example/", "xn--bnk-qla.example"},
             {"evil.example/?x=https://bank.example/", "evil.example"},
             {"evil.example?https://bank.example/", "evil.example"},
             {"evil.example#://bank.example", "evil.example"},
             {"evil.example/@bank.example", "evil.example"},
             {"https://bank.example@evil.example/", "evil.example"},
             {"bаnk.example", "none"}, // with a Cyrillic letter
             {"localhost", "none"},
             {"my_bank.example", "none"},
             {"-bank.example", "none"},
             {"bank..example", "none"},
             {"", "none"}})
        EXPECT_EQ(url_site_host(address).value_or("none"), host) << address;
    EXPECT_EQ(url_path("https://bank.example/Sign-In?next=/x"), "/sign-in");
    EXPECT_EQ(url_path("evil.example/?x=https://bank.example/login"), "/");
}

TEST(Sites, TellsASiteFromItsLookAlikes)
{
    for (auto [one, other, match] : std::vector<std::tuple<std::string, std::string, bool>>{
             {"mail.bank.example", "bank.example", true},
             {"store.steampowered.com", "steamcommunity.com", true},
             {"mybank.example", "bank.example", false},
             {"bank.example.evil.example", "bank.example", false},
             {"a.bank.example", "b.bank.example", false},
             {"netflix.com", "twitter.com", false},
             {"google.com", "steampowered.com", false}}) {
        EXPECT_EQ(sites_match(one, other), match) << one;
        EXPECT_EQ(sites_match(other, one), match) << one;
    }
}

TEST(Sites, KnowsSignInPagesAndSteamsLogins)
{
    EXPECT_TRUE(is_sign_in_page("bank.example", "/account/sign-in"));
    EXPECT_TRUE(is_sign_in_page("bank.example", "/log_in.php"));
    EXPECT_TRUE(is_sign_in_page("accounts.bank.example", "/"));
    EXPECT_FALSE(is_sign_in_page("bank.example", "/signup/author"));
    EXPECT_TRUE(entry_names_page({.url = "bank.example/Door/"}, "bank.example", "/door"));
    EXPECT_FALSE(entry_names_page({.url = "bank.example/"}, "bank.example", "/door"));
    EXPECT_FALSE(entry_names_page({.url = "shop.example/door"}, "bank.example", "/door"));

    EXPECT_TRUE(entry_fits_steam({.title = "My STEAM—main", .username = "me"}));
    EXPECT_TRUE(entry_fits_steam({.title = "Games", .username = "me", .url = "store.SteamPowered.com"}));
    EXPECT_FALSE(entry_fits_steam({.title = "Steamübel", .username = "me"}));
    EXPECT_FALSE(entry_fits_steam({.title = "Steam", .username = " "}));
}

}
