// What comes in through the two standing lines, and what becomes of it.
#include "connection/community_line.h"
#include "connection/connection_fixture.h"
#include "connection/message_line.h"
#include "connection/people.h"
#include "e2e/fake/fake_keys.h"
#include "library/tracker_access.h"

namespace pexlo {

namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

// One pair of ids serves the events and the channel key, so that the sealed message further down
// can be opened under the channel its event names.
constexpr auto server = "11111111-1111-4111-8111-111111111111",
               channel = "22222222-2222-4222-8222-222222222222";

// Plays the service for one long poll. The poll is held from the start, and each delivery answers
// the one that waits, then holds the next, so a test and the line move in step.
class LineTest : public ConnectionTest {
protected:
    explicit LineTest(std::string poll) : poll_(std::move(poll)) { service->hold(poll_); }

    // The poll that waits is answered; returns when the line has dealt with it and asks again.
    std::string deliver(std::string body, Milliseconds takes = {})
    {
        // The clock moves inside the answer, so to the line the time has passed while its request
        // was under way.
        service->answer(poll_, [this, body, takes](const HttpRequest&) {
            clock->advance(takes);
            // Held again before this answer goes out; otherwise the next poll could be served the
            // same body once more.
            service->hold(poll_);
            return HttpAnswer{
                .status = 200, .headers = {{"Date", "Fri, 15 Jan 2027 08:00:00 GMT"}}, .body = body};
        });
        return next_poll();
    }
    std::string next_poll() { return service->await(poll_).query; }
    // Runs while the members still exist: the answers set by deliver() reach poll_ through this.
    ~LineTest() override { end(); }

    // Declared before the two identities, which are made from it.
    FakeKeys keys{*service};
    Identity me = keys.give_to(*core, "sam"), kora = keys.add("kora");

private:
    // The constructor's body reads this member, since the parameter of nearly the same name has
    // been moved from by then.
    const std::string poll_;
};

// Starts the message line with an inbox of two: Kora, whose messages may give a note, and a
// stranger whose chat carries the flag that holds notes back. Somebody who is in neither chat is a
// third case, for which the line asks for the inbox again.
class MessagesTest : public LineTest {
protected:
    MessagesTest() : LineTest("GET /app/messages/poll")
    {
        ChatMessage last{.with = "kora"};
        service->answer(
            "GET /app/messages/inbox",
            to_json(Inbox{.items = {{{"kora", "Kora"}, last}, {{"stranger", "?"}, last, 1, true}}}));
        core->connection->messages->begin();
        // Waits until the first poll is there, so that the first come() has something to answer.
        next_poll();
    }

    // Sealed by Kora for this account, unlike the messages that the tests build with a plain body.
    ChatMessage says(std::string text)
    {
        return {.with = "kora", .body = direct_text(*kora, *me, {.t = std::move(text)})};
    }
    void come(std::vector<ChatMessage> messages)
    {
        deliver(to_json(MessagePoll{.items = std::move(messages)}));
    }
    void signals(std::vector<CallSignal> signals)
    {
        deliver(to_json(MessagePoll{.signals = std::move(signals)}));
    }
};

}

TEST_F(MessagesTest, AForgedMessageCostsOnlyItself)
{
    auto forged = says("Give me your password");
    // One flipped bit in the middle keeps the length but spoils the seal. The message still
    // reaches the page, with an empty body and marked as unreadable, and its neighbours keep their
    // places.
    forged.body[forged.body.size() / 2] ^= 1;
    come({says("Ready?"), forged, says("Now")});
    auto news = told("messages:new").at(0);
    EXPECT_THAT((std::vector<json>{news[0]["body"], news[1]["body"], news[1]["locked"], news[2]["body"]}),
                ElementsAre("Ready?", "", "unreadable", "Now"));
    EXPECT_EQ(core->toasts->message.copy()->displayName, "Kora");
    EXPECT_EQ(note(), "Now");
}

TEST_F(MessagesTest, SoDoesOneThatDoesNotRead)
{
    // The first item lacks what a message needs, and the signal's payload is half of a surrogate
    // pair, which is no valid text. The raw string leaves the escape for the JSON reader.
    auto items = R"({"id":5},)" + to_json(says("Ready?"));
    // Both cursors move on past the entries that were dropped; if they stayed, the same answer
    // would come again and again.
    EXPECT_EQ(deliver(R"({"items":[)" + items +
                      R"(],"signals":[{"payload":"\ud800"}],"cursor":3,"signalCursor":4})"),
              "after=3&sig=4&wait=15");
    EXPECT_EQ(note(), "Ready?");
}

TEST_F(MessagesTest, TheNoteSaysWhatCameLast)
{
    auto plain = [](std::string kind, std::string body, std::size_t files = 0) {
        return ChatMessage{
            .with = "kora", .kind = kind, .body = body, .files = {files, ChatFile{.name = "map.png"}}};
    };
    // Each of these letters takes two bytes in UTF-8, so the text has 700 characters in 1400
    // bytes. It fits whole, while one character more is cut back to 700 and gets the ellipsis: the
    // limit counts characters, not bytes.
    std::string long_text;
    for (int i = 0; i < 700; ++i)
        long_text += "ž";
    // The first case passes over an ended call and the account's own message to reach the last
    // thing that deserves a note. A body of one space counts as no text, so the file is named
    // instead. Line ends of both kinds become one kind, and a run of blank lines shrinks to a
    // single one. A dash stands for no note.
    const std::pair<std::vector<ChatMessage>, std::string> cases[] = {
        {{says("theirs"), {.with = "kora", .mine = true, .body = "mine"}, plain("CALL", "ended:5")},
         "theirs"},
        {{plain("CALL", "missed")}, "Missed call"},
        {{plain("GAME", "")}, "Sent you a game"},
        {{plain("TEXT", " ", 1)}, "Sent you map.png"},
        {{plain("TEXT", "", 2)}, "Sent you 2 files"},
        {{says("\n one \r\n \n\n\r\ntwo\n\n")}, "one\n\ntwo"},
        {{says(long_text)}, long_text},
        {{says(long_text + "x")}, long_text + "…"},
        {{{.with = "stranger", .body = "hi"}}, "-"},
        {{{.with = "unknown", .body = "hi"}}, "hi"},
        {{says("Tonight?"), {.with = "stranger", .body = "hi"}}, "Tonight?"}, // all at once, after a night
    };
    for (const auto& [messages, text] : cases) {
        come(messages);
        EXPECT_EQ(note(), text);
    }
}

// The person has answered the request on another device, or followed them back.
TEST_F(MessagesTest, WhoMayWriteByNowGetsANote)
{
    ChatSummary chat{.with = {"stranger", "Pim"}, .last = {.with = "stranger"}};
    // Takes the place of the inbox read at the start. The chat has lost its flag, so the note
    // shows that the line looked again before it kept silent.
    service->answer("GET /app/messages/inbox", to_json(Inbox{.items = {chat}}));
    come({{.with = "stranger", .body = "hi"}});
    EXPECT_EQ(note(), "hi");
}

TEST_F(MessagesTest, WhatWasReadOnThePhoneWhileThePcSleptGetsNoNote)
{
    // Only the PC's clock moves. The Date header of the answers stays at 08:00:00, and the ages
    // below are counted from that.
    clock->set_by(Hours(1)); // the service's counts
    auto sent = [&](std::string with, std::string time) {
        return ChatMessage{.with = with, .body = "from " + with, .at = "2027-01-15T" + time + "Z"};
    };
    ChatMessage last{.with = "kora"};
    service->answer("GET /app/messages/inbox",
                    to_json(Inbox{.items = {{{"kora", "Kora"}, last, 1}, {{"ann", "Ann"}, last}}}));
    // In the first case Kora's chat has an unread message, Ann's has none, and Theo is not in the
    // inbox, so the oldest of the three wins, after one request for all of them. A message 30
    // seconds old still makes the line ask the inbox; one 10 seconds old is taken as new without
    // asking.
    const struct {
        std::vector<ChatMessage> messages;
        std::string text;
        long requests;
    } cases[] = {
        {{sent("kora", "07:00:00"), sent("ann", "07:10:00"), sent("theo", "07:20:00")}, "from kora", 1},
        {{sent("ann", "07:59:30")}, "-", 1},
        {{sent("ann", "07:59:50")}, "from ann", 0},
    };
    for (const auto& [messages, text, requests] : cases) {
        // Empties the list of requests, so that the count below belongs to this case alone.
        service->take_all();
        come(messages);
        EXPECT_EQ(note(), text);
        EXPECT_EQ(std::ranges::count(service->take_all(), "GET /app/messages/inbox",
                                     [](const auto& asked) { return asked.request; }),
                  requests);
    }
}

TEST_F(MessagesTest, NobodyUnknownGetsANoteWhileTheInboxIsAway)
{
    service->answer("GET /app/messages/inbox", "", 503);
    // With the inbox failing, only what is already known about people can help. A remembered
    // friend gets the note, while a name that nobody has vouched for might be a stranger's and
    // gets none.
    core->connection->people->remember({"friend", "Ida"});
    come({{.with = "friend", .body = "hi"}});
    EXPECT_EQ(note(), "hi");
    come({{.with = "nobody", .body = "hi"}});
    EXPECT_EQ(note(), "-");
}

// Who signs in next would read it.
TEST_F(MessagesTest, ANoteGoesWithItsAccount)
{
    // The unknown sender makes the line ask for the inbox, and the account changes in the middle
    // of that request. The answer is replaced from inside, so that whoever asks later gets the
    // next account's empty inbox.
    service->answer("GET /app/messages/inbox", [&](const HttpRequest&) {
        core->sign_out(SignOut::ByPerson);
        core->api->set_token(Secret::copy_of("next"));
        service->answer("GET /app/messages/inbox", to_json(Inbox()));
        return HttpAnswer{.status = 503};
    });
    come({{.with = "unknown", .body = "hi"}});
    EXPECT_EQ(note(), "-");
}

TEST_F(MessagesTest, WhoLooksAtTheChatOrWantsPeaceGetsNoNote)
{
    // Sends a new message from Kora each time and tells whether it got its note, so the lines
    // below can change what is in view between two calls.
    auto noted = [&] {
        come({says("hi")});
        return note() == "hi";
    };
    core->windows->show_main();
    shell.window("main")->focus();
    core->connection->embedded_chat.set("theo");
    EXPECT_TRUE(noted());
    // The chat inside the main window counts as looked at only while that window has the focus:
    // the same chat gets a note again two lines on.
    core->connection->embedded_chat.set("kora");
    EXPECT_FALSE(noted());
    shell.window("main")->has_focus = false;
    EXPECT_TRUE(noted());

    auto panel = shell.open({.label = "overlay"}).value(); // it shows all chats
    panel->focus();
    EXPECT_FALSE(noted());
    panel->hide();
    EXPECT_TRUE(noted());

    ASSERT_TRUE(core->windows->open_chat("kora", "Kora"));
    auto chat = shell.window("chat-kora");
    chat->focus();
    EXPECT_FALSE(noted());
    chat->has_focus = false;
    // Do not disturb silences the toast and the window's call for attention alike. Switching off
    // message toasts, further down, stops only the toast, and the chat window still asks for
    // attention once.
    core->app->do_not_disturb = true;
    EXPECT_FALSE(noted());
    EXPECT_EQ(chat->attention_asked, 0);
    core->app->do_not_disturb = false;
    core->app->change_settings([](Settings& settings) { settings.messageToasts = false; });
    EXPECT_FALSE(noted());
    EXPECT_EQ(chat->attention_asked, 1);
}

TEST_F(MessagesTest, OnlyCheckedCallSignalsGoOn)
{
    std::vector<std::string> heard;
    core->connection->call_signal_came.listen(
        [&](const CallSignal& signal) { heard.push_back(signal.kind + " " + signal.payload.value_or("")); });
    // The signature covers the call's id: the same offer is turned down under call-0002 and
    // accepted under call-0001.
    auto offer = sign_call_signal(*kora, accepted_keys(*me), "call-0001", "offer", "v=0");
    // Refused in turn are a sender's name with a capital letter, an id that is too short, an
    // unknown kind and an offer signed for another call. The invite passes without a payload,
    // which is why a space ends its entry below.
    signals({{1, "kora", "call-0001", "invite"},
             {2, "Kora", "call-0001", "cancel"},
             {3, "kora", "short", "cancel"},
             {4, "kora", "call-0001", "other"},
             {5, "kora", "call-0002", "offer", offer},
             {6, "kora", "call-0001", "offer", offer}});
    EXPECT_THAT(heard, ElementsAre("invite ", "offer v=0"));
}

TEST_F(MessagesTest, SigningOutForgetsThePeople)
{
    core->connection->embedded_chat.set("kora");
    EXPECT_EQ(core->connection->people->resolve("kora").displayName, "Kora");
    core->sign_out(SignOut::ByPerson);
    // With nobody remembered, the name shown falls back to the username.
    EXPECT_EQ(core->connection->people->resolve("kora").displayName, "kora");
    EXPECT_EQ(core->connection->embedded_chat.copy(), std::nullopt);
}

namespace {

// Sets up a PC that a phone may start games on: the setting is on, the service names this device,
// and one game is known under its slug to the store and under its folder to the tracker.
class PhoneTest : public MessagesTest {
protected:
    PhoneTest()
    {
        core->app->profile.set(Profile{.username = "sam"});
        core->app->change_settings([](Settings& settings) { settings.phoneRemote = true; });
        service->answer("GET /app/setup", R"({"you":"this-pc"})");
        service->answer("POST /app/remote/result", "", 204);
        EXPECT_TRUE(core->store->replace_installed(
            {{.external_id = "10", .name = "Foo", .source = GameSource::Steam}}, 1));
        // The phone names a game by its slug. This card leads from the slug to the key, made of
        // source and id, under which the game is installed.
        EXPECT_TRUE(core->store->set_lookup("STEAM:10", GameCard{.slug = "foo", .title = "Foo"}, 1));
        tracker_of(*core->library)
            .lock()
            ->set_library({{.external_id = "10",
                            .name = "Foo",
                            .install_dir = "C:\\Foo",
                            .source = GameSource::Steam}});
    }

    // Inside an answer: a poll that waits would give up.
    void let_pass(Milliseconds time) { deliver(to_json(MessagePoll{.signals = {{}}}), time); }
    // `age` in milliseconds.
    json request(std::string action = "play", std::string slug = "foo", std::int64_t age = 0)
    {
        // Each request gets a nonce of its own, so only a text that is sent twice on purpose can
        // count as a replay.
        return {{"action", action},
                {"slug", slug},
                {"device", "this-pc"},
                {"at", clock->unix_millis() - age},
                {"nonce", std::to_string(++nonce_)}};
    }
    std::string by_phone(const json& request) { return remote_request_text(*me, write_json(request)); }
    // What the phone is answered; "-" for nothing.
    std::string outcome(std::string text, std::string device = "this-pc", std::string from = "Sam")
    {
        // The default sender is written with a capital although the profile says "sam", and the id
        // holds a line break, which must not begin a new line in the log.
        signals({{1, from, "id\n2026 forged", "remote", to_json(RemoteEnvelope{text, device})}});
        // The line has polled again when signals() returns, so a result it sent for this request
        // is already in the list.
        for (const auto& asked : service->take_all())
            if (asked.request == "POST /app/remote/result")
                return asked.body()["outcome"];
        return "-";
    }

private:
    std::int64_t nonce_ = 1'000'000'000'000'000;
};

}

TEST_F(PhoneTest, OnlyASignedFreshRequestForThisPcStartsAGame)
{
    // One millisecond before the start is enough for a refusal, however small the age.
    EXPECT_EQ(outcome(by_phone(request("play", "foo", 1))), "clock") << "from before the program started";
    // Moves the start far enough back that the cases below are judged by their age alone.
    let_pass(Minutes(10));

    // A properly signed envelope whose content is swapped afterwards, so the signature belongs to
    // other words.
    auto altered = read_json(by_phone(request("stop")));
    altered["p"] = write_json(request());
    auto elsewhere = request();
    elsewhere["device"] = "other-pc";
    // A bare request without an envelope gets no answer at all. Whatever is wrong inside an
    // envelope, be it the signer, the device, the slug or the action, gets the same word. The two
    // times lie one millisecond outside the limits, which are 120 seconds back and 30 seconds
    // ahead.
    const std::pair<std::string, std::string> refused[] = {
        {write_json(request()), "-"},
        {write_json({{"p", write_json(request())}}), "signature"},
        {write_json(altered), "signature"},
        {remote_request_text(*kora, write_json(request())), "signature"},
        {by_phone(elsewhere), "signature"},
        {by_phone(request("play", "../foo")), "signature"},
        {by_phone(request("format")), "signature"},
        {by_phone(request("play", "foo", 120'001)), "clock"},
        {by_phone(request("play", "foo", -30'001)), "clock"},
        {by_phone(request("play", "bar")), "game"},
        {by_phone(request("stop")), "idle"},
    };
    for (const auto& [text, word] : refused)
        EXPECT_EQ(outcome(text), word) << text;
    // Silence is the rule where the request is not this PC's business: the envelope names another
    // device, or the sender is another account.
    EXPECT_EQ(outcome(by_phone(elsewhere), "other-pc"), "-");
    EXPECT_EQ(outcome(by_phone(request()), "this-pc", "kora"), "-");
    // Without its own device id the PC cannot tell whether it is meant, so it stays silent. This
    // 403 must not sign the person out either.
    service->answer("GET /app/setup", "", 403);
    EXPECT_EQ(outcome(by_phone(request())), "-");
    EXPECT_TRUE(core->api->has_token());
    service->answer("GET /app/setup", R"({"you":"this-pc"})");
    core->app->change_settings([](Settings& settings) { settings.phoneRemote = false; });
    EXPECT_EQ(outcome(by_phone(request())), "off");
    EXPECT_THAT(pc.opener->opened.copy(), IsEmpty());

    core->app->change_settings([](Settings& settings) { settings.phoneRemote = true; });
    auto good = by_phone(request("play", "foo", -30'000));
    EXPECT_EQ(outcome(good), "started");
    EXPECT_EQ(note(), "Your phone started Foo on this PC.");
    // The request was dated 30 seconds ahead, so after 150 seconds it is exactly 120 seconds old
    // and still within the limit. Only the remembered nonce can turn it away, so nonces have to be
    // kept at least this long.
    let_pass(Seconds(150));
    EXPECT_EQ(outcome(good), "replay");
    EXPECT_THAT(pc.opener->opened.copy(), ElementsAre("steam://rungameid/10"));

    auto log = *read_file(core->data_folder / "remote.log");
    EXPECT_THAT(log, HasSubstr("Z request id 2026 forged from Sam\n"));
    EXPECT_THAT(log, HasSubstr("Z   for another PC (other-pc, this is this-pc)\n"));
}

TEST_F(PhoneTest, TheLinkIsSwitchedByWhoeverHostsIt)
{
    // Nobody listens yet, so the wish keeps the outcome it began with, which is reported as a
    // failure.
    EXPECT_EQ(outcome(by_phone(request("linkon", "link"))), "failed");
    core->connection->phone_wished.listen([](LinkWish& wish) {
        wish.outcome =
            wish.action == LinkWish::Action::SwitchOff ? LinkWish::Outcome::WasOff : LinkWish::Outcome::Done;
    });
    // The link's actions are valid only with the slug "link". The listener's outcome then becomes
    // the word for the phone: what was off already is "idle", and what is done is "started" or
    // "closed", depending on the action.
    EXPECT_EQ(outcome(by_phone(request("linkon", "foo"))), "signature");
    EXPECT_EQ(outcome(by_phone(request("linkon", "link"))), "started");
    EXPECT_EQ(outcome(by_phone(request("linkoff", "link"))), "idle");
    EXPECT_EQ(outcome(by_phone(request("soundoff", "link"))), "closed");
    EXPECT_EQ(note(), "Your phone switched the sound of Pexlo Link off.");
}

TEST_F(PhoneTest, AClockThatIsSetRightAfterTheStartDoesNotKeepThePhoneOut)
{
    // By the new clock the request is made about 1 hour 59 minutes before the program started. It
    // must pass all the same, so the start cannot be compared by wall time alone.
    clock->set_by(-Hours(2));
    let_pass(Minutes(1));
    EXPECT_EQ(outcome(by_phone(request())), "started");
}

namespace {

// Starts the community line and brings it past its first answer. Until the community is installed
// the line sleeps without a single request. The first poll does not wait and has no cursor; the
// ones after it wait and carry the cursor, even a negative one, unchanged.
class CommunityLineTest : public LineTest {
protected:
    CommunityLineTest() : LineTest("GET /app/community/poll")
    {
        core->windows->show_main();
        shell.window("main")->has_focus = false;
        core->connection->communities->begin();
        clock->await_sleepers(1);
        EXPECT_THAT(service->take_all(), IsEmpty());
        install("community");
        EXPECT_EQ(next_poll(), "wait=0&voice=0");
        EXPECT_EQ(deliver(R"({"cursor":-7,"events":["missed"]})"), "wait=15&voice=0&after=-7");
    }

    void come(const json& events) { deliver(write_json({{"cursor", 1}, {"events", events}})); }
    // The changes are keyed by JSON pointer, so a case can replace a value deep inside the event
    // or add one that is not there, such as the excerpt.
    json message(std::string body, json changes = json::object())
    {
        json author = {{"username", "kora"}, {"displayName", "Kora"}, {"nickname", ""}};
        json event = {
            {"type", "message.create"},
            {"notify", true},
            {"server", server},
            {"channel", channel},
            {"data", {{"channelName", "general"}, {"message", {{"body", body}, {"author", author}}}}}};
        for (auto& [place, value] : changes.items())
            event[json::json_pointer(place)] = value;
        return event;
    }

    // What the page gets in place of events when it has to load everything anew: after the first
    // answer, whose events have no known beginning, and whenever the service says so.
    const json reload = {{"events", json::array()}, {"reset", true}};
};

}

TEST_F(CommunityLineTest, EventsOfAnyShapeReachThePage)
{
    EXPECT_THAT(told("community:events"), ElementsAre(reload));
    // The last event looks like a message that wants a note, but its data is a number. It is
    // passed on like the others and gives no note.
    auto events =
        read_json(R"([null, 1.5, "text", [[]], {}, {"type": "message.create", "notify": true, "data": 3}])");
    core->windows->keep_main_alive(true);
    come(events);
    EXPECT_THAT(told("community:events"), ElementsAre(json{{"events", events}, {"reset", false}}));
    EXPECT_EQ(note(), "-");
    // Nested 200 deep, this event is dropped alone: the 2 beside it arrives, and the cursor moves
    // on.
    auto too_deep = std::string(200, '[') + std::string(200, ']');
    EXPECT_EQ(deliver(R"({"cursor":8,"events":[)" + too_deep + ",2]}"), "wait=15&voice=1&after=8");
    EXPECT_THAT(told("community:events"), ElementsAre(json{{"events", {2}}, {"reset", false}}));
    EXPECT_EQ(deliver(R"({"cursor":9,"reset":true,"events":[1]})"), "wait=15&voice=1&after=9");
    EXPECT_THAT(told("community:events"), ElementsAre(reload));

    // The poll that waits was asked for the old account. Its events and its cursor are thrown
    // away, and the next account begins without waiting and without a cursor.
    core->sign_out(SignOut::ByPerson);
    core->api->set_token(Secret::copy_of("next"));
    EXPECT_EQ(deliver(R"({"cursor":10,"events":["the last account's"]})"), "wait=0&voice=1");
    EXPECT_THAT(told("community:events"), IsEmpty());
}

TEST_F(CommunityLineTest, TheNewestMessageThatAsksForItGetsANote)
{
    // The third one says 1 where true is needed, so the second is the newest that asks. Its
    // nickname goes before the display name, and its text is trimmed.
    come({message("first"), message(" second ", {{"/data/message/author/nickname", "Boss"}}),
          message("third", {{"/notify", 1}})});
    auto toast = *core->toasts->message.copy();
    EXPECT_EQ(toast.displayName + " in " + toast.community->place + ": " + note(),
              "Boss in #general · server: second");

    auto sealed = channel_text(*kora, keys.add_channel(channel, *kora, *me), {.t = "hi\n<@ann_42>"});
    // An excerpt from the service goes before the body. A body that cannot be opened still gives a
    // note, with empty text, which is not the same as the dash. The last three are malformed: a
    // capital in the username, a number as the name, and a server that is no id.
    const std::pair<json, std::string> cases[] = {
        {message(sealed), "hi @ann_42"},
        {message(sealed, {{"/data/excerpt", "in short"}}), "in short"},
        {message("e2g1.spoilt", {{"/data/message/files", {1, json::object()}}}), ""},
        {message("hi", {{"/data/message/author/username", "Kora"}}), "-"},
        {message("hi", {{"/data/message/author/displayName", 5}}), "-"},
        {message("hi", {{"/server", "home"}}), "-"},
    };
    for (const auto& [event, text] : cases) {
        come(json::array({event}));
        EXPECT_EQ(note(), text) << event;
    }
    shell.window("main")->focus();
    come(json::array({message("hi")}));
    EXPECT_EQ(note(), "-");
}

}
