#include "app/assets.h"

#include <brotli/encode.h>
#include <gmock/gmock.h>

namespace pexlo {

namespace {

std::string compressed(std::string_view content)
{
    std::string packed(BrotliEncoderMaxCompressedSize(content.size()), '\0');
    auto size = packed.size();
    BrotliEncoderCompress(5, BROTLI_DEFAULT_WINDOW, BROTLI_MODE_GENERIC, content.size(),
                          reinterpret_cast<const std::uint8_t*>(content.data()), &size,
                          reinterpret_cast<std::uint8_t*>(packed.data()));
    packed.resize(size);
    return packed;
}

void add(std::string& pack, std::string_view part)
{
    for (int shift = 0; shift < 32; shift += 8)
        pack += static_cast<char>(part.size() >> shift & 0xff);
    pack += part;
}

}

TEST(Assets, PathsThatNameNoFileAreViewsOfTheOnePage)
{
    std::string pack;
    for (std::string path :
         {"/index.html", "/about.html", "/help/index.html", "/assets/a.js", "/both", "/both.html"}) {
        add(pack, path);
        add(pack, compressed("this is " + path));
    }
    add(pack, "/assets/damaged.js");
    add(pack, "no stream");
    const AssetTable assets(pack);

    const struct {
        std::string_view request, served, type;
    } cases[] = {
        {"/", "/index.html", "text/html"},
        {"", "/index.html", "text/html"},
        {"/assets/a.js", "/assets/a.js", "text/javascript"},
        {"/assets/A.js", "/index.html", "text/html"},
        {"/about", "/about.html", "text/html"},
        {"/help/", "/help/index.html", "text/html"},
        {"/both", "/both", "application/octet-stream"},
        {"/library/anything", "/index.html", "text/html"},
        {"/assets/damaged.js", "/index.html", "text/html"},
    };
    for (const auto& [request, served, type] : cases) {
        auto found = assets.serve(request);
        ASSERT_TRUE(found) << request;
        EXPECT_EQ(found->path, served) << request;
        EXPECT_EQ(found->content, "this is " + std::string(served)) << request;
        EXPECT_EQ(found->type, type) << request;
    }
    EXPECT_FALSE(assets.get("/assets/damaged.js"));
    EXPECT_FALSE(AssetTable("").serve("/"));
}

}
