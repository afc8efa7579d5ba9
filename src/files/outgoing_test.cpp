/*
 * Takes one file through the sizes at which read_outgoing changes its answer: missing, empty,
 * exactly at the limit and one byte above.
 */
#include "files/outgoing.h"

#include <gmock/gmock.h>

namespace pexlo {

TEST(OutgoingFiles, AreReadWholeOrRefusedWithTheReason)
{
    constexpr std::uintmax_t most = 104857600;
    TemporaryFolder folder;
    auto file = folder / "holiday.mp4";
    // Puts success and failure into one string, name and size or the error's text, so that each
    // step is a single comparison.
    auto read = [&](SentAs sent_as) {
        auto outgoing = read_outgoing(file, sent_as);
        return outgoing ? outgoing->name + " " + std::to_string(outgoing->content.size())
                        : outgoing.error().text();
    };
    EXPECT_EQ(read(SentAs::Attachment), "rejected:404");
    ASSERT_TRUE(replace_file(file, ""));
    EXPECT_EQ(read(SentAs::Attachment), "said:That file is empty.");
    EXPECT_EQ(read(SentAs::Clip), "holiday.mp4 0");
    // Resizing gives the file its length without the test having to build 100 MB of content.
    std::filesystem::resize_file(file, most);
    EXPECT_EQ(read(SentAs::Attachment), "holiday.mp4 104857600");
    std::filesystem::resize_file(file, most + 1);
    EXPECT_EQ(read(SentAs::Attachment), "said:Exceeded limit: the most Pexlo takes is 100 MB (Pexlo MAX).");
    EXPECT_THAT(read(SentAs::Clip), testing::StartsWith("said:Exceeded limit: a chat carries files up to"));
}

}
