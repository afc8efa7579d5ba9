// Messages, their files, communities and the staff's panel.
#include <future>

#include "base/text.h"
#include "e2e/fake/fake_keys.h"
#include "social/channel_file.h"
#include "social/social_fixture.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// The id has the form of a UUID, which many commands insist on. The other is the eight-byte
// signature that starts a PNG file.
const std::string id = "0a9f3c52-7d1e-4b6a-9c0d-5e8f7a6b4c3d", png = "\x89PNG\r\n\x1a\n";
constexpr std::size_t mebibyte = 1 << 20;

// Starts with the community add-on installed, since its commands answer "rejected:404" without it.
class ChatTest : public SocialTest {
protected:
    ChatTest() { install("community"); }

    // Registers a file as if the person had just picked it. Commands get the token and never the
    // path.
    std::string picked(std::string name, std::string_view content)
    {
        EXPECT_TRUE(replace_file(folder / name, content));
        return core->picked_files->add({folder / name}).at(0).token;
    }
    // A downloads folder that was never made counts as empty. It is asked for first because
    // is_empty needs something that exists.
    bool saved_nothing() { return !exists(pc.folders->downloads()) || is_empty(pc.folders->downloads()); }

    TemporaryFolder folder;
};

}

// Each refusal has to come from this PC. The empty lists of requests and opened addresses show
// that at the end, for all the calls before them together.
TEST_F(ChatTest, WhatMakesNoSenseNeverLeavesThePc)
{
    // A message that is right in every field, so that a refusal can only come from what the case
    // changes.
    auto message = [](json changes) {
        json arguments = {{"to", "kora"}, {"body", "hi"}, {"reference", "r-1"}};
        arguments.update(changes);
        return arguments;
    };
    // Some cases are nearly right: 36 dashes have the length of a UUID but not its form, and "../"
    // takes the place of three characters so that the id stays as long as before. In the address
    // with "@", the bank's name is only a user name and the host is what follows. The address for
    // community_open_link has 18 + 2000 characters, past the limit of 2000.
    const std::pair<std::string, json> cases[] = {
        {"message_send", message({{"to", "../me"}})},
        {"message_send", message({{"body", std::string(1001, 'x')}})},
        {"message_send", message({{"body", " \n"}, {"game", ""}})},
        {"message_send", message({{"reference", "r.1"}})},
        {"message_send", message({{"files", std::vector(6, id)}})},
        {"message_send", message({{"files", {id}}, {"game", "foo"}})},
        {"message_send", message({{"replyTo", std::string(36, '-')}})},
        {"community_send_dm",
         {{"username", "kora"}, {"text", std::string(600, 'x') + " "}, {"reference", "r"}}},
        {"messages_with", {{"username", "kora"}, {"before", 0}}},
        {"message_request", {{"username", "Kora"}, {"accept", true}}},
        {"chat_open", {{"username", "a&b=c"}}},
        {"chat_file_save", {{"id", "../" + id.substr(3)}, {"name", "a.txt"}}},
        {"chat_upload_bytes", {{"data", "iVBORw0KGgo"}}},
        {"chat_open_link", {{"url", "https://bank.example@evil.example"}}},
        {"community_open_link", {{"url", "https://a.example/" + std::string(2000, 'x')}}},
        {"link_preview", {{"url", "file:///etc/passwd"}}},
        {"community_open", {{"server", id}, {"channel", "general"}}},
        {"community_add_emoji", {{"server", id}, {"name", "a&b"}, {"token", "t"}}},
        {"community_activity_set", {{"kind", "voice"}}},
        {"staff_state", json::object()},
    };
    // The command and its arguments are printed on a failure, as the loop's line alone would not
    // tell the case.
    for (const auto& [command, arguments] : cases)
        EXPECT_EQ(call(command, arguments), "rejected:400") << command << arguments;
    // The first 22 characters are just as long as the expected text; the rest of the sentence is
    // left open. The name says text, but "MZ" is how a Windows program begins.
    EXPECT_EQ(call("community_upload", {{"token", picked("a.txt", "MZ")}}).substr(0, 22),
              "said:That kind of file");
    EXPECT_EQ(call("community_upload_bytes", {{"data", base64_encode("a text")}}),
              "said:Only pictures can be pasted, up to 12 MB.");
    // The signature comes on top of the two full mebibytes, so the picture is eight bytes too big.
    EXPECT_EQ(call("community_set_picture",
                   {{"server", id}, {"token", picked("a.png", png + std::string(2 * mebibyte, 0))}}),
              "said:A server's picture can be up to 2 MB.");
    EXPECT_THAT(asked(), IsEmpty());
    EXPECT_THAT(pc.opener->opened.copy(), IsEmpty());

    // Comes last because it takes away what the cases above need. The arguments are in order here,
    // so the 404 is owed to the missing add-on alone.
    ASSERT_TRUE(core->modules->remove("community"));
    EXPECT_EQ(call("community_take_invite"), "rejected:404");
    EXPECT_EQ(call("community_file_save", {{"id", id}, {"name", "a.txt"}}), "rejected:404");
}

// The commands' answers do not matter here, only the request that goes out, written as method,
// address and body.
TEST_F(ChatTest, EachCommandAsksTheServiceForOneThing)
{
    // One token serves several cases and the uploads after them, so using it must not use it up.
    auto token = picked("a picture.png", png);
    auto server = "/app/community/servers/" + id;
    // "cs-CZ" has to go out as "en", and the query loses its outer blanks. The channel "x" is no
    // UUID and is left out of the address, while a proper id is passed on. Pasted bytes have no
    // name, so the name follows from the content: ff d8 ff starts a JPEG and gives
    // "pasted-image.jpg".
    const std::tuple<std::string, json, std::string> cases[] = {
        {"messages_with", {{"username", "kora"}, {"before", 7}}, "GET /app/messages/with/kora?before=7"},
        {"message_read", {{"username", "kora"}}, "PUT /app/messages/with/kora/read"},
        {"message_typing", {{"username", "kora"}}, "POST /app/messages/with/kora/typing"},
        {"message_request",
         {{"username", "kora"}, {"accept", false}},
         R"(PUT /app/messages/requests/kora {"accept":false})"},
        {"gif_search", {{"query", " a b "}, {"language", "cs-CZ"}}, "GET /app/gifs?lang=en&q=a+b"},
        {"community_upload",
         {{"token", token}, {"channel", "x"}},
         "POST /app/community/files?name=a+picture.png " + png},
        {"community_upload_bytes",
         {{"data", base64_encode("\xff\xd8\xff")}, {"channel", id}},
         "POST /app/community/files?name=pasted-image.jpg&channel=" + id + " \xff\xd8\xff"},
        {"community_set_theme_image",
         {{"server", id}, {"token", token}},
         "PUT " + server + "/theme/image " + png},
        {"community_add_emoji",
         {{"server", id}, {"name", "a_1"}, {"token", token}},
         "POST " + server + "/emojis?name=a_1 " + png},
    };
    // asked() also empties the list, so each turn sees its own request only. ElementsAre with one
    // element fails on a second request as well as on none.
    for (const auto& [command, arguments, request] : cases) {
        call(command, arguments);
        EXPECT_THAT(asked(), ElementsAre(request));
    }
    // The program's own words are used only when the service gives no message with its 413.
    for (auto [message, shown] : {std::pair("", "said:Exceeded limit: files can be up to 100 MB."),
                                  std::pair(R"({"message":"Too big."})", "said:Too big.")}) {
        service->answer("POST /app/community/files", message, 413);
        EXPECT_EQ(call("community_upload", {{"token", token}}), shown);
    }
}

TEST_F(ChatTest, PartsOfAChannelsFileAreTakenAsTheServiceGivesThem)
{
    // Puts the outcome on one line: status, type, range or "-", and bytes, or else the error's
    // text. The slash in "f/1" must arrive as %2F, or the id would be split into two parts of the
    // path.
    auto download = [&](HttpAnswer given) {
        service->answer("GET /app/community/files/f%2F1", [given](const HttpRequest&) { return given; });
        auto file = fetch_channel_file(*core->api, "f/1", "bytes=0-3", Unauthorized::IsRejected);
        return file ? std::to_string(file->status) + " " + file->content_type + " " +
                          file->content_range.value_or("-") + " " + file->bytes
                    : file.error().text();
    };
    // The headers are found although they are written in small letters here.
    EXPECT_EQ(download({206, {{"content-type", "text/plain"}, {"content-range", "bytes 0-3/9"}}, "abcd"}),
              "206 text/plain bytes 0-3/9 abcd");
    // A lone \xe9 is not valid UTF-8, and the type comes out empty. That is why two spaces follow
    // the status.
    EXPECT_EQ(download({200, {{"Content-Type", "text/\xe9"}}, "abcd"}), "200  - abcd");
    // The text "No." is gone, so the line ends with the space that stands before the bytes.
    EXPECT_EQ(download({416, {{"Content-Range", "bytes */9"}}, "No."}), "416  bytes */9 ");
    // An answer that breaks off is a matter of the connection, and one that is too long is a
    // matter of the file; the two must not be confused.
    EXPECT_EQ(download({200, {}, "ab", HttpAnswer::Body::Cut}), "offline");
    EXPECT_EQ(download({200, {}, "", HttpAnswer::Body::TooLong}), "rejected:413");
    EXPECT_EQ(download({404}), "rejected:404");
}

TEST_F(ChatTest, WhatStrangersWroteIsBounded)
{
    // The two bad ids come first, so found[0] is a good one only if both were dropped. Of 72
    // entries 70 pass the filter and 50 are kept, their titles cut from 200 characters to 120.
    json gifs = json::array({{{"id", "../x"}}, {{"id", ""}}});
    gifs.insert(gifs.end(), 70, json{{"id", "a1"}, {"title", std::string(200, 't')}});
    service->answer("GET /app/gifs", write_json({{"available", true}, {"items", gifs}}));
    auto found = read_json(call("gif_search", {{"query", ""}, {"language", "cs"}}))["items"];
    EXPECT_EQ(found.size(), 50);
    EXPECT_EQ(found[0]["title"], std::string(120, 't'));

    // A colour that is not a plain one is dropped, and the rest of the preview stays.
    service->answer("GET /app/link-previews", R"({"url":"u","color":"red;x"})");
    EXPECT_EQ(read_json(call("link_preview", {{"url", "http://a"}}))["color"], nullptr);
    // A 204 is not an error: the page gets null.
    service->answer("GET /app/link-previews", "", 204);
    EXPECT_EQ(call("link_preview", {{"url", "http://a"}}), "null");

    // The length is given because the text holds a zero byte: 14 characters and the zero make 15,
    // and without the number the string would end before it.
    service->answer("GET /app/messages/files/" + id, std::string("<svg onload=x>\0", 15));
    for (auto viewer : {"chat_file_preview", "chat_file_media", "chat_file_text"})
        EXPECT_EQ(call(viewer, {{"id", id}}), "rejected:415");
    // Judged by the name the file would be saved under.
    EXPECT_EQ(call("chat_file_save", {{"id", id}, {"name", "run.exe"}}),
              "said:That kind of file is not saved.");
    // Nobody gave a range, so a 416 cannot be an answer about one. It must become an error and not
    // an empty file in the downloads.
    service->answer("GET /app/community/files/" + id, "", 416);
    EXPECT_EQ(call("community_file_save", {{"id", id}, {"name", "a.txt"}}), "rejected:502");
    EXPECT_TRUE(saved_nothing());
}

TEST_F(ChatTest, TheMainPageFindsWhatWaitsForIt)
{
    // The call comes from a chat's window, and still it is the main page that is told.
    EXPECT_EQ(call("chat_open_person", {{"username", "kora"}}, "chat-kora"), "null");
    EXPECT_EQ(core->app->pending_open.copy().value()[0], "@kora");
    EXPECT_EQ(told("open:game").size(), 1);
    call("community_open", {{"server", id}, {"channel", id}});
    auto place = write_json(json::array({id, id}));
    // With `keep` the place stays for another look. The second call takes it away, so the third
    // finds nothing.
    EXPECT_EQ(call("community_take_open", {{"keep", true}}), place);
    EXPECT_EQ(call("community_take_open"), place);
    EXPECT_EQ(call("community_take_open"), "null");
}

// The command that switches the notes back on goes away with the add-on, so removing it has to end
// the silence as well.
TEST_F(ChatTest, NoNotesStayAwayWithoutTheAddOnThatCouldBringThemBack)
{
    call("community_dnd_set", {{"on", true}});
    ASSERT_TRUE(core->modules->remove("community"));
    EXPECT_FALSE(core->app->do_not_disturb);
}

TEST_F(ChatTest, VoiceIsLeftWhenTheProgramEnds)
{
    core->windows->show_main();
    core->windows->keep_main_alive(true);
    // A 401 would otherwise be a reason to sign out. Here it arrives while the program ends, and
    // must change nothing.
    service->answer("POST /app/community/voice/leave", "", 401);
    end();
    EXPECT_THAT(asked(), ElementsAre("POST /app/community/voice/leave"));
    EXPECT_THAT(told("app:changed"), IsEmpty()) << "nobody was signed out";
}

namespace {

// Adds Kora, who can send keys for files, and a content too long to be fetched in one stretch.
class FileSchemeTest : public ChatTest {
protected:
    FileSchemeTest()
    {
        // i * 31 alone repeats every 256 bytes, so a stretch put in the wrong place could look
        // right. The second term shifts the pattern by one every 65521 bytes: at 1 MiB it is 16
        // further on.
        for (std::size_t i = 0; i < content.size(); ++i)
            content[i] = static_cast<char>(i * 31 + i / 65521);
    }

    void stored(std::string bytes, std::string type = "application/octet-stream")
    {
        // Plays a service that understands ranges. The bytes are copied into the handler, so a
        // test may change its own string afterwards.
        service->answer("GET /app/community/files/" + id, [bytes, type](const HttpRequest& request) {
            HttpAnswer answer{.status = 200, .headers = {{"Content-Type", type}}};
            // Without a range, `to` lies past the end and substr simply stops there, which gives
            // the whole file.
            std::size_t from = 0, to = bytes.size();
            for (const auto& [name, value] : request.headers)
                if (name == "Range" && std::sscanf(value.c_str(), "bytes=%zu-%zu", &from, &to) == 2)
                    answer.status = 206;
            // Both ends of a range are included, hence the + 1: "bytes=0-3" gives four bytes.
            // `from` must not lie past the end, where substr throws.
            answer.body = bytes.substr(from, to - from + 1);
            // Counted from what is really sent, so a range that reaches past the end is reported
            // shortened.
            answer.headers.emplace_back("Content-Range", "bytes " + std::to_string(from) + "-" +
                                                             std::to_string(from + answer.body.size() - 1) +
                                                             "/" + std::to_string(bytes.size()));
            return answer;
        });
    }
    // A message from Kora names the file with this key.
    void named(const StreamKey& key, std::int64_t size, std::string type = "video/mp4")
    {
        // `size` is that of the opened content and not of the sealed bytes. It is passed in
        // separately so that a test can name a wrong one.
        MessagePayload payload;
        payload.f.push_back(
            {id, "a.mp4", type, size, Secret(base64_encode(key.key.reveal())), base64_encode(key.prefix)});
        open_one_message(*core, "kora", {.body = direct_text(*kora, *me, payload), .files = {{.id = id}}});
        // Forgets the requests made so far, so that asked() afterwards shows only what serving the
        // file needed.
        service->take_all();
    }
    std::optional<SchemeContent> serve() { return serve_community_file(*core, {.path = "//" + id}); }
    // Reads on from where the last part ended, until the promised length is reached or a part
    // comes back empty, as it does where a file is spoilt.
    static std::string whole(const SchemeContent& served)
    {
        std::string bytes;
        // The "?" only gets the loop started; it is overwritten before anything is appended.
        for (std::string part = "?"; !part.empty() && bytes.size() < served.length; bytes += part)
            part = served.read(bytes.size(), mebibyte);
        return bytes;
    }

    // The order counts: both identities are made with `keys`, and `size` is taken from `content`.
    // The constructor then fills the content without changing its length.
    FakeKeys keys{*service};
    Identity me = keys.give_to(*core, "sam"), kora = keys.add("kora");
    StreamKey key = *new_stream_key();
    // Seven bytes past a round size, so that the last stretch is a short one.
    std::string content = std::string(4 * mebibyte + 7, 0);
    std::int64_t size = static_cast<std::int64_t>(content.size());
};

}

TEST_F(FileSchemeTest, APlainFileComesWholeAndNeverAsAPage)
{
    // The 16 zeros cover the place where a PNG states its width and height, so random-looking
    // content cannot pass for a huge picture.
    content.replace(0, 24, png + std::string(16, 0));
    // The type has to come out in small letters and without its parameter.
    stored(content, "Image/PNG; x=y");
    auto served = serve().value();
    EXPECT_EQ(served.type, "image/png");
    EXPECT_TRUE(whole(served) == content);
    // After 1 and 2 MiB, 1 MiB and seven bytes remain, which the third and larger stretch covers.
    EXPECT_EQ(asked().size(), 3) << "1, 2 and 4 MiB";
    // A browser could run what is in these types, so the file is served as plain bytes.
    for (auto type : {"text/html", "image/svg+xml", "text/javascript"}) {
        stored("<script>", type);
        EXPECT_EQ(serve().value().type, "application/octet-stream");
    }

    // Being refused one file must not sign the person out, so the token has to stay.
    service->answer("GET /app/community/files/" + id, "", 403);
    EXPECT_FALSE(serve());
    EXPECT_TRUE(core->api->has_token());
}

TEST_F(FileSchemeTest, ASmallFileThatBecomesAHugePictureIsNotShown)
{
    // A PNG holds its width and height at bytes 16 to 23, highest byte first. The signature and
    // eight zeros fill the 16 bytes before them. 20,000 by 20,000 makes 400 million pixels from a
    // file of 24 bytes.
    auto side = std::string("\0\0\x4e\x20", 4); // 20,000
    auto picture = png + std::string(8, 0) + side + side;
    stored(picture, "image/png");
    EXPECT_FALSE(serve());
    // Sealed, the picture's size can be seen only after opening, so the check has to be made there
    // too.
    auto sealed = *seal_file_stream(key, picture);
    stored(sealed);
    named(key, static_cast<std::int64_t>(picture.size()), "image/png");
    EXPECT_FALSE(serve());
    EXPECT_FALSE(serve()) << "nor once the key is known to fit";
    // The same bytes as a message's file: the preview must refuse them as well.
    service->answer("GET /app/messages/files/" + id, sealed);
    EXPECT_EQ(call("chat_file_preview", {{"id", id}}), "rejected:415");
}

TEST_F(FileSchemeTest, ASealedFileOpensWithTheKeyThatFitsWhereverItIsRead)
{
    stored(*seal_file_stream(key, content));
    // No file can have this size, so the key is ruled out without a single request.
    named(*new_stream_key(), std::numeric_limits<std::int64_t>::max());
    EXPECT_FALSE(serve());
    EXPECT_THAT(asked(), IsEmpty());
    // This size is right, so only trying the key shows that it does not fit.
    named(*new_stream_key(), size, "text/html");
    EXPECT_FALSE(serve());
    // Three messages have named the file by now, and the wrong keys must not get in the way of the
    // right one. The type is the one that came with it, not the "text/html" of the message before.
    named(key, size);
    auto served = serve().value();
    EXPECT_EQ(served.type, "video/mp4");
    EXPECT_TRUE(whole(served) == content);

    // Called only to empty the list before the next count.
    asked();
    // The last ten bytes, asked for without reading what comes before them.
    EXPECT_EQ(serve().value().read(content.size() - 10, 10), content.substr(content.size() - 10));
    EXPECT_EQ(asked().size(), 1) << "a seek fetches one stretch";
    // Only the last part of the name is used, so the file cannot land outside the downloads.
    EXPECT_EQ(call("community_file_save", {{"id", id}, {"name", "../a.mp4"}}), R"("a.mp4")");
    EXPECT_TRUE(read_file(pc.folders->downloads() / "a.mp4") == content);
}

TEST_F(FileSchemeTest, ASpoiltFileEndsWhereItIsSpoiltAndIsNotSaved)
{
    auto sealed = *seal_file_stream(key, content);
    // One flipped bit is enough. The first mebibyte still opens, then an empty part ends the
    // reading.
    sealed[2 * mebibyte] ^= 1;
    stored(sealed);
    named(key, size);
    EXPECT_TRUE(whole(serve().value()) == content.substr(0, mebibyte));
    // A player may show the sound beginning, but saving is all or nothing: no half file may stay
    // behind.
    EXPECT_EQ(call("community_file_save", {{"id", id}, {"name", "a.mp4"}}),
              "said:That file could not be opened - it may have been damaged on the way.");
    EXPECT_TRUE(saved_nothing());
}

namespace {

// Every test starts unlocked with the pass "first". Before that, the constructor sees that the
// panel is locked, and that the page is told only `until` and not the pass.
class StaffTest : public SocialTest {
protected:
    StaffTest()
    {
        install("staff", /* staff */ true);
        service->answer("GET /app/staff/state", "");
        service->answer("POST /app/staff/unlock", R"({"pass":"first","until":5})");
        EXPECT_EQ(people(), "said:locked");
        EXPECT_EQ(unlock(), R"({"until":5})");
    }

    std::string unlock() { return call("staff_unlock", {{"pin", "2468"}}); }
    std::string people() { return call("staff_api", {{"method", "GET"}, {"path", "/app/staff/people"}}); }
    bool unlocked() { return read_json(call("staff_state"))["unlocked"]; }
    // The service hands out this pass with its answer, after `meanwhile` has happened here.
    void renews(
        std::string pass, std::function<void()> meanwhile = [] {})
    {
        // Sends back the pass that came with the request as the body, so people() shows which one
        // was used. The new pass in the header can show only in the call after.
        service->answer("GET /app/staff/people", [=](const HttpRequest& request) {
            meanwhile();
            // An HttpAnswer is made only for its header(), which looks a name up in the request's
            // headers. The pass must be there, as the result is dereferenced unchecked.
            auto sent = HttpAnswer{.headers = request.headers}.header("X-Pexlo-Staff");
            return HttpAnswer{.status = 200, .headers = {{"X-Pexlo-Staff", pass}}, .body = write_json(*sent)};
        });
    }
};

}

TEST_F(StaffTest, ThePassIsRenewedOnlyWhileNobodyLocks)
{
    // Each people() shows the pass from the answer before it: "first" goes out while "second"
    // comes in.
    renews("second");
    EXPECT_EQ(people(), R"("first")");
    // "second" goes out, and goes out again in the next call, so a pass with a space in it was not
    // taken over.
    renews("two words");
    EXPECT_EQ(people(), R"("second")");
    // The lock falls between request and answer. The pass that arrives with the answer must not
    // open the panel again.
    renews("late", [&] { call("staff_lock"); });
    EXPECT_EQ(people(), R"("second")");
    EXPECT_FALSE(unlocked());

    unlock();
    // The service itself may lock the panel, and a state that still said unlocked would be wrong
    // from then on.
    service->answer("GET /app/staff/people", R"({"message":"Unlock the admin panel first"})", 422);
    EXPECT_EQ(people(), "said:locked");
    EXPECT_FALSE(unlocked());

    unlock();
    EXPECT_TRUE(unlocked());
    // Signing in again with another token must not bring back what the person before had unlocked.
    core->sign_out(SignOut::ByPerson);
    core->api->set_token(Secret::copy_of("next"));
    install("staff", /* staff */ true);
    EXPECT_FALSE(unlocked());
    // The pass travels in a header, where a line break would begin another one, so such a pass
    // counts as not unlocked.
    service->answer("POST /app/staff/unlock", R"({"pass":"a\r\nCookie: b"})");
    EXPECT_EQ(unlock(), "said:Pexlo did not unlock it.");
}

TEST_F(StaffTest, ThePanelReachesOnlyItsOwnPaths)
{
    // Drops the requests that the constructor made.
    asked();
    // Refused are steps such as "." and "..", also when written with percent signs, a blank, a
    // method other than the panel's, the unlocking itself, and for staff_admin a path outside
    // "/admin".
    const std::array<std::string, 3> refused[] = {
        {"staff_api", "POST", "/app/staff/unlock?x"},  {"staff_api", "POST", "/app/staff/./unlock"},
        {"staff_api", "GET", "/app/staff/../account"}, {"staff_api", "GET", "/app/staff/a?b=%20"},
        {"staff_api", "PUT", "/app/staff/people"},     {"staff_admin", "GET", "/admin/%2e%2e/users"},
        {"staff_admin", "GET", "/admin/a b"},          {"staff_admin", "GET", "/app/staff/people"},
    };
    for (const auto& [command, method, path] : refused)
        EXPECT_EQ(call(command, {{"method", method}, {"path", path}}), "rejected:400") << path;
    // Written as JSON, the text gets two quotes and is 65,537 bytes long, one more than 64 KiB.
    EXPECT_EQ(
        call("staff_api", {{"method", "POST"}, {"path", "/app/staff/a"}, {"body", std::string(65535, 'x')}}),
        "rejected:400");
    EXPECT_THAT(asked(), IsEmpty());
}

TEST_F(StaffTest, ARoleThatDoesNotReachSomethingSignsNobodyOut)
{
    // The same 403 is only a message in staff_admin but ends the pairing in staff_api. That case
    // has to stay last, since each turn begins by expecting a token.
    const std::tuple<HttpAnswer, std::string, std::string> cases[] = {
        {{.status = 200, .body = R"({"a":1})"}, "staff_admin", R"({"a":1})"},
        {{.status = 204}, "staff_admin", "null"},
        {{.status = 200, .body = "{"}, "staff_admin", "rejected:502"},
        {{.status = 200, .body = "{", .came = HttpAnswer::Body::Cut}, "staff_admin", "offline"},
        {{.status = 401, .body = R"({"message":"Ask Ann."})"}, "staff_admin", "said:Ask Ann."},
        {{.status = 403}, "staff_admin", "said:Your role does not reach this."},
        {{.status = 403}, "staff_api", "unpaired"},
    };
    for (const auto& [answer, command, shown] : cases) {
        EXPECT_TRUE(core->api->has_token());
        auto path = command == "staff_admin" ? "/admin/users" : "/app/staff/people";
        // The answer is copied into the handler under its own name, so it does not depend on the
        // loop's binding.
        service->answer(std::string("GET ") + path, [answer = answer](const HttpRequest&) { return answer; });
        EXPECT_EQ(call(command, {{"method", "GET"}, {"path", path}}), shown);
    }
    EXPECT_FALSE(core->api->has_token());
}

}
