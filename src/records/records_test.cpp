/*
 * Checks how records behave when read from JSON and written back, and how a link preview is
 * tidied. The first test runs a table of texts through read_and_write, which yields either the
 * rewritten JSON or the reason for the refusal, so good and bad input share one list. The second
 * builds previews at and beyond the limits and compares whole records, so that a field changed by
 * mistake shows up too.
 */
#include <gmock/gmock.h>

#include "records/chat.h"
#include "records/clips.h"
#include "records/link.h"
#include "records/shop.h"
#include "records/taste.h"
#include "records/vault.h"

namespace pexlo {

namespace {

// Both outcomes come back as plain text. The expected strings therefore fix the order of the
// written fields and the exact wording of the errors.
template <class T>
std::string read_and_write(std::string_view text)
{
    auto value = from_json<T>(text);
    return value ? to_json(*value) : value.error().reason;
}

// Only what goes beyond the rules that all records share.
TEST(Records, HaveTheirOwnRules)
{
    constexpr auto source = read_and_write<Source>;
    constexpr auto crop = read_and_write<Crop>;
    constexpr auto state = read_and_write<DnaState>;
    // In Crop, `width` is another name for `w`, so giving both counts as a duplicate. The
    // ChatMessage array has four elements, yet the error says 5: `kind` falls back to its default,
    // and `body`, with five fields before it, is the first that cannot.
    const struct {
        std::string (*read)(std::string_view);
        std::string text, result;
    } cases[] = {
        {source, R"({"kind":"screen"})", R"({"kind":"screen","n":0})"},
        {source, R"({"n":1,"kind":"screen","app":5})", R"({"kind":"screen","n":1})"},
        {source, R"({"title":"Chess","app":"chess","kind":"window"})",
         R"({"kind":"window","app":"chess","title":"Chess"})"},
        {source, R"({"kind":"window","app":"chess"})", "missing field `title`"},
        {source, R"({"kind":"tab"})", "unknown variant, expected one of `screen`, `window`"},
        {source, R"({"n":1})", "missing field `kind`"},
        {source, R"(["screen",1])", "invalid type: sequence, expected internally tagged enum Source"},
        {crop, R"({"x":1,"y":2,"w":3,"h":4})", R"({"x":1,"y":2,"w":3,"h":4})"},
        {crop, R"({"x":1,"y":2,"width":3,"height":4})", R"({"x":1,"y":2,"w":3,"h":4})"},
        {crop, R"({"x":1,"y":2,"width":3,"w":3,"h":4})", "duplicate field `w`"},
        {state, R"("OBJECTED")", R"("OBJECTED")"},
        {state, R"({"READY":null})", R"("READY")"},
        {state, R"("ready")", R"("UNAVAILABLE")"},
        {state, "null", "invalid type: null, expected string or map"},
        // Defaults that are not empty.
        {read_and_write<VaultData>, "{}", R"({"entries":[],"autoLockMinutes":5,"phoneCopy":false})"},
        {read_and_write<LinkPrefs>, "[]",
         R"({"enabled":true,"source":{"kind":"screen","n":0},"quality":"auto","pointer":false,"sound":true,"monitorName":""})"},
        {read_and_write<ChatMessage>, R"(["1",1,"ann",true])",
         "invalid length 5, expected struct ChatMessage with 13 elements"},
        {read_and_write<ChatMessage>, R"({"id":"1","seq":1,"with":"ann","mine":true,"body":"Hi","at":"now"})",
         R"({"id":"1","seq":1,"with":"ann","mine":true,"kind":"TEXT","body":"Hi","at":"now","files":[],"game":null,"locked":null,"plain":false})"},
    };
    // EXPECT_EQ lets the remaining rows run after a failure, and the text names the row that
    // failed.
    for (const auto& [read, text, result] : cases)
        EXPECT_EQ(read(text), result) << text;

    // The inner braces fill the Offer base, and the "1" after them is `installed`. Fields left out
    // show their defaults: a null cover, size 0 and not owned.
    OfferRow row{{.app = "a", .slug = "s", .title = "t", .version = "1", .pricing = "FREE"}, "1"};
    EXPECT_EQ(to_json(row), R"({"app":"a","slug":"s","title":"t","coverUrl":null,"version":"1","size":0,)"
                            R"("pricing":"FREE","owned":false,"installed":"1"})");
}

TEST(LinkPreview, IsTidied)
{
    auto tidied = [](std::string_view text) {
        auto preview = from_json<LinkPreview>(text).value();
        preview.tidy();
        return preview;
    };
    auto times = [](int count, std::string_view text) {
        std::string all;
        while (count-- > 0)
            all += text;
        return all;
    };
    // The lengths are counted in characters, not bytes: "é" takes two bytes in UTF-8, and 2000 of
    // them remain from 2500. A site name of spaces alone is dropped, but the spaces around "a"
    // stay.
    auto preview = tidied(to_json(LinkPreview{.url = times(2500, "é"),
                                              .siteName = "     ",
                                              .title = times(250, "é"),
                                              .description = " a ",
                                              .image = "0123456789abcdEF",
                                              .color = "#00ff7F"}));
    EXPECT_EQ(preview,
              (LinkPreview{times(2000, "é"), {}, times(200, "é"), " a ", "0123456789abcdEF", "#00ff7F"}));
    // Each value has the right length and one wrong character: the image ends in "g", and the
    // colour has no "#". Both are dropped, and the rest of the preview is kept.
    EXPECT_EQ(tidied(R"(["u",null,null,null,"0123456789abcdeg","00ff7f0"])"), LinkPreview{"u"});
    // Here the characters are right and the lengths are one short: 15 digits for the image, five
    // for the colour.
    EXPECT_EQ(tidied(R"(["u",null,null,null,"0123456789abcde","#00ff7"])"), LinkPreview{"u"});
}

}

}
