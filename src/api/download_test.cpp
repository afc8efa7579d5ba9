/*
 * Runs downloads through an ApiClient against FakeHttp, without a network. One test looks at the
 * requests that come out: which addresses get the certificate file, which get the token, and which
 * are refused before sending. The other feeds good and bad answers to download_to and checks the
 * error, the file on disk and the temporary file beside it.
 */
#include "api/download.h"

#include <gmock/gmock.h>

#include "api/fake/fake_http.h"
#include "base/digest.h"
#include "base/text.h"
#include "core/core.h"
#include "shell/fake/fake_shell.h"

namespace pexlo {

namespace {

class Downloads : public testing::Test {
protected:
    Downloads()
    {
        make_api(core, service, "https://service.test", "authority.pem");
        core.api->set_token(Secret::copy_of("session"));
    }

    FakeShell shell;
    Core core{shell, Platform(), std::make_shared<ManualClock>(), "1", Path()};
    // Declared after core because its initializer reads core.clock, and members are initialized in
    // this order.
    std::shared_ptr<FakeHttp> service = std::make_shared<FakeHttp>(core.clock);
    TemporaryFolder folder;
};

}

TEST_F(Downloads, OnlyTheServiceIsTrustedWithItsCertificateAndOnlyItsInterfaceWithTheToken)
{
    const struct {
        std::string from, certificates;
        bool token;
    } cases[] = {
        {"/app/file", "authority.pem", true},
        {"https://service.test/pieces/1?a=b", "authority.pem", false},
        {"https://SERVICE.test:8443/x", "authority.pem", false},
        {"https://service.test.example/x", "", false},
        {"https://example.test/service.test", "", false},
    };
    for (const auto& each : cases) {
        (void)download(*core.api, {.from = each.from, .with_token = true});
        // No answer is laid down, so each request gets a 404; only what was sent matters. Taking
        // everything empties the list for the next round.
        auto sent = service->take_all().at(0).http;
        EXPECT_TRUE(sent.url.ends_with(each.from));
        EXPECT_EQ(sent.trusted_certificates, each.certificates) << each.from;
        EXPECT_EQ(!sent.headers.empty(), each.token) << each.from;
    }
    // In the third address service.test:1 is user information; the host is example.test.
    for (auto from :
         {"", "http://service.test/x", "https://service.test:1@example.test/", "file:///etc/passwd"})
        EXPECT_EQ(download(*core.api, {.from = from}), rejected(400)) << from;
    EXPECT_TRUE(service->take_all().empty());
}

TEST_F(Downloads, AFileIsReplacedOnlyByAWholeAndRightDownload)
{
    auto file = folder / "file";
    ASSERT_TRUE(replace_file(file, "old"));
    // The limit is exactly the length of "hello": "jello" passes it and fails on the digest, while
    // the six bytes of "hello!" exceed it.
    const Download wanted{.from = "/file", .most_bytes = 5, .sha256 = hex_lower(sha256("hello"))};
    const struct {
        HttpAnswer answer;
        std::string failure;
    } cases[] = {
        {{.status = 200, .body = "jello"}, "said:That download is not the file"},
        {{.status = 200, .body = "hello!"}, "rejected:413"},
        {{.status = 200, .body = "hel", .came = HttpAnswer::Body::Cut}, "said:The download broke off."},
        {{.status = 401, .body = "hello"}, "rejected:403"},
        {{.status = 503}, "offline"},
    };
    for (const auto& each : cases) {
        service->answer("GET /file", [&](const HttpRequest&) { return each.answer; });
        EXPECT_THAT(download_to(*core.api, wanted, file).error().text(), testing::StartsWith(each.failure));
        EXPECT_EQ(read_file(file), "old");
        EXPECT_FALSE(std::filesystem::exists(folder / "file.tmp"));
    }
    // The 401 above must not have cost the session its token.
    EXPECT_TRUE(core.api->has_token());

    service->answer("GET /file", "hello");
    EXPECT_EQ(download(*core.api, wanted), "hello");
    // Writes to /dev/full fail for lack of space. The download after that succeeds only if the
    // failed one left no such link in its way.
    std::filesystem::create_symlink("/dev/full", folder / "file.tmp");
    EXPECT_EQ(download_to(*core.api, wanted, file), said("The disk is full. Make some room and try again."));
    EXPECT_TRUE(download_to(*core.api, wanted, file));
    EXPECT_EQ(read_file(file), "hello");
}

}
