/*
 * Feeds whole answers through without_unreadable_items, with a record as the reader, and compares
 * the text that is left; "-" stands for none.
 */
#include "api/lists.h"

#include <gtest/gtest.h>

namespace pexlo {

namespace {

// `events` may be missing, but an answer without `cursor` is refused.
struct Page {
    std::vector<std::string> names;
    std::int64_t cursor = 0;
    std::vector<json> events;
    RECORD(Page, names, cursor, DEFAULTED(events))
};

TEST(Lists, AnItemThatDoesNotReadCostsOnlyItself)
{
    // Well-formed, but nested 5000 deep, which the reader is expected to refuse.
    auto deep = std::string(5000, '[') + std::string(5000, ']');
    const std::pair<std::string, std::string> cases[] = {
        {R"({"names":[1, "a", null ,"b",{"c":[2,3]}],"cursor":7})", R"({"names":["a","b"],"cursor":7})"},
        {R"({"names":["\ud800","],\"[\\","x)"
         "\xff"
         R"("],"cursor":7})",
         R"({"names":["],\"[\\"],"cursor":7})"},
        {R"({"[":"[","names":[ ],"events":[)" + deep + R"(,[[1],2],1e999],"cursor":7})",
         R"({"[":"[","names":[],"events":[[[1],2]],"cursor":7})"},
        // What is wrong with the answer itself is not made good.
        {R"({"names":["a",1]})", "-"},
        {R"({"cursor":7,"names":["a",1)", "-"},
        {R"({"cursor":7,"names":["a"},"b"]})", "-"},
        {R"(]]{"cursor":7,"names":["a\)", "-"},
        {"", "-"},
    };
    // Captures nothing, as only such a lambda turns into a plain function pointer.
    auto reads = [](std::string_view text) { return from_json<Page>(text).has_value(); };
    for (const auto& [text, kept] : cases)
        EXPECT_EQ(without_unreadable_items(text, reads).value_or("-"), kept) << text.substr(0, 80);
}

}

}
