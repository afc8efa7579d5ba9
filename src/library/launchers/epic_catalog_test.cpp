#include "library/launchers/epic_catalog.h"

#include <gmock/gmock.h>

#include "base/text.h"

namespace pexlo {

TEST(EpicCatalog, TellsGamesFromWhatElseTheStoreSells)
{
    const std::pair<const char*, bool> cases[] = {
        {R"("categories": [{"path": "games"}, {"path": "applications/windows"}])", true},
        {R"("categories": [{"path": "games"}, {"path": "applicationsuite"}])", false},
        {R"("categories": [{"path": "applications"}, {"path": "digitalextras/book"}])", false},
        {R"("categories": [{"path": "applications"}, {"path": "plugins"}])", false},
        {R"("categories": [{"path": "applications"}], "mainGameItem": {})", true},
        {R"("categories": [{"path": "applications"}, {"path": "addons"}], "mainGameItem": {"id": "x"})",
         false},
        {R"("categories": [{"path": "applications"}, {"path": "addons/launchable"}], "mainGameItem": {"id": "x"})",
         true},
        {R"("categories": [{"path": "applications"}],
            "customAttributes": {"ThirdPartyManagedApp": {"value": "The EA App"}})",
         false},
        {R"("categories": [{"path": "applications"}], "customAttributes": {"partnerLinkType": {"value": "Ubisoft"}})",
         false},
        {R"("categories": "applications")", false},
    };
    for (const auto& [members, is_game] : cases) {
        auto item =
            parse_epic_catalog_item(read_json(std::string(R"({"title": " A Game ", )") + members + "}"));
        ASSERT_TRUE(item) << members;
        EXPECT_EQ(item->title, "A Game");
        EXPECT_EQ(item->is_game, is_game) << members;
    }
    EXPECT_FALSE(parse_epic_catalog_item(read_json(R"({"title": " "})")));
    EXPECT_FALSE(parse_epic_catalog_item(read_json("[1]")));
}

TEST(EpicCatalog, ChoosesTheTallestCoverThatIsSafeToLoad)
{
    auto art = [](const std::string& images) {
        return parse_epic_catalog_item(read_json(R"({"title": "A", "keyImages": [)" + images + "]}"))
            ->art_url;
    };
    auto image = [](const std::string& type, const std::string& url) {
        return R"({"type": ")" + type + R"(", "url": ")" + url + "\"}";
    };
    auto thumbnail = image("Thumbnail", "https://cdn.example/t.png");
    EXPECT_EQ(art(thumbnail), "https://cdn.example/t.png");
    EXPECT_EQ(art(thumbnail + "," + image("OfferImageTall", "https://cdn.example/o.png")),
              "https://cdn.example/o.png");
    EXPECT_EQ(art(thumbnail + "," + image("OfferImageTall", "http://cdn.example/o.png")), std::nullopt);
    EXPECT_EQ(art(image("Thumbnail", "https://cdn.example/a b")), std::nullopt);
    EXPECT_EQ(art(image("Thumbnail", "https://" + std::string(493, 'a'))), std::nullopt);
}

TEST(EpicCatalog, DecodesTheLaunchersCache)
{
    auto encoded = base64_encode(R"([{"title": "Old", "id": "1"}, {"id": "2"},
        {"title": "New", "id": "1", "releaseInfo": [{"appId": "Fern"}, {"appId": " "}, {"appId": "Moss"}]}])");
    for (std::size_t line = 60; line < encoded.size(); line += 62)
        encoded.insert(line, "\r\n");
    auto maps = epic_catalog_app_ids(encoded);
    ASSERT_EQ(maps.by_id.size(), 1);
    EXPECT_EQ(maps.by_id["1"].title, "New");
    EXPECT_THAT(maps.by_app, testing::SizeIs(2));
    EXPECT_EQ(maps.by_app["Moss"].title, "New");

    for (const auto* damaged : {"", "no base64!", "e30=", "W3sidGl0bGU="}) // the third is an object
        EXPECT_TRUE(epic_catalog_app_ids(damaged).by_id.empty()) << damaged;
}

}
