/*
 * Drives a whole Core against a fake service and checks what leaves the PC, what the reader gets
 * to see and how many requests that took. The fixtures build on one another: first people with
 * keys, then a channel whose key is made and shared, then a friend whose keys changed after
 * passing that key on. A test sets the service's answers, acts, and reads the log of requests.
 * Reading the log with take_all, posted or asked also empties it, so a count covers what came
 * since the reading before, and the order of these calls matters.
 */
#include <barrier>
#include <thread>

#include "e2e/channels/channel_items.h"
#include "e2e/channels/channel_keys.h"
#include "e2e/e2e_fixture.h"
#include "e2e/keys/keyring_entry.h"
#include "e2e/keys/peers.h"

namespace pexlo {
namespace {

using testing::ElementsAre;

// The base constructor has already run start(), so the service and the core exist when these
// members are made. They are made in the order written, and people has to come before me and kora.
class SealingTest : public E2eTest {
protected:
    FakeKeys people{*service};
    Identity me = people.give_to(*core, "sam"), kora = people.add("kora");

    // The key is one character 32 times over, so tests can tell keys apart by a letter. The prefix
    // has 7 bytes, which a chunk's number and last mark fill up to a nonce of 12. The size of 5 is
    // that of "lines".
    static MessagePayload with_file(std::string id, char key)
    {
        MessagePayload payload;
        payload.f.push_back(
            {id, "a.txt", "text/plain", 5, Secret(base64_encode(Bytes(32, key))), base64_encode("ppppppp")});
        return payload;
    }
};

TEST_F(SealingTest, AMessageAndItsFileLeaveSealedAndComeBackOpened)
{
    service->answer("POST /app/messages/files", to_json(ChatFile{"f1", "sealed.bin"}));
    // The service gives back the sealed body as it came, with a bare file entry. The kind, the
    // text and the file's name and size that the sender sees below must therefore come from this
    // PC.
    service->answer("POST /app/messages", [](const HttpRequest& request) {
        ChatMessage kept{.with = "kora",
                         .mine = true,
                         .body = read_json(request.body)["body"],
                         .files = {{.id = "f1", .expired = true}}};
        return HttpAnswer{.status = 200, .body = to_json(kept)};
    });
    // The first attempt fails because this PC has no record of "f1" yet. The upload below makes
    // one, and the same message then goes through.
    MessageToSeal message{"kora", "secret words", "r1", {"f1"}, "drumlin"};
    EXPECT_EQ(seal_and_send_message(*core, message).error().message(),
              "A file you attached is no longer ready. Attach it again.");
    ASSERT_TRUE(upload_sealed_chat_file(*core, "secret.txt", "secret lines"));
    auto upload = service->await("POST /app/messages/files");
    auto sent = seal_and_send_message(*core, message).value();
    EXPECT_EQ(std::tuple(sent.kind, sent.body, sent.reference, to_json(sent.files)),
              std::tuple("GAME", "secret words", message.reference,
                         to_json(std::vector{ChatFile{"f1", "secret.txt", "text/plain", 12, false, true}})));
    // Neither the words, nor the file's name or content, nor the game may be readable in what was
    // sent. The name in the query is a fixed one for the same reason.
    auto posted = service->await("POST /app/messages");
    EXPECT_THAT(upload.query + upload.http.body + posted.http.body,
                Not(testing::ContainsRegex("secret|drumlin")));
    EXPECT_EQ(std::pair(upload.query, posted.body()["files"]),
              std::pair(std::string("name=sealed.bin&sealed=true"), json::array({"f1"})));
    service->answer("POST /app/messages/files", "", 413);
    EXPECT_EQ(upload_sealed_chat_file(*core, "secret.txt", "secret lines").error().message(),
              "That file is larger than your plan allows.");
    (void)seal_and_send_message(*core, {.to = "kora", .text = "hi", .reference = "r3", .reply_to = "m1"});
    // The sealed body is taken out before comparing. What remains shows that a message without
    // files or a game has no empty fields for them.
    auto reply = service->await("POST /app/messages").body();
    reply.erase("body");
    EXPECT_EQ(reply, json({{"ref", "r3"}, {"replyTo", "m1"}, {"to", "kora"}}));

    // The upload's own bytes come back as the download. The limit of 28 bytes is the 12 of the
    // plain file and the tag of 16 for its single chunk.
    service->answer("GET /app/messages/files/f1", upload.http.body);
    EXPECT_EQ(open_chat_file(*core, "f1", 12), "secret lines");
    EXPECT_EQ(service->await("GET /app/messages/files/f1").http.most_bytes, 28u);
    EXPECT_EQ(seal_and_send_message(*core, {"kora", std::string(8192, 'x'), "r2"}).error().message(),
              "That message is too long to send.");
}

// Seven messages go in and seven come out in the same order, whatever happens to those between.
// One look-up of keys serves all the writers, and one request for the game serves both messages
// that name it.
TEST_F(SealingTest, AMessageThatDoesNotOpenCostsOnlyItself)
{
    service->answer("GET /app/games/drumlin", to_json(GameInfo{{"drumlin", "Drumlin"}}));
    // Its kind and game are inside the sealed text, so it comes out as GAME although the service
    // did not say so. The second message below is the reverse: the service claims a game and a
    // file, but nothing opens, and both claims are dropped.
    auto game = direct_text(*kora, *me, {.t = "look", .g = "drumlin"});
    auto opened = open_new_messages(
        *core, {{.with = "kora", .body = game},
                {.with = "kora", .kind = "GAME", .body = "e2e1.", .files = {{"f1"}}, .game = GameCard()},
                {.with = "yuki", .body = game},
                {.with = "kora", .body = "in the clear"},
                {.with = "kora", .kind = "CALL", .body = "missed"},
                {.with = "kora", .body = direct_text(*kora, *me, with_file("not listed", 'k'))},
                {.with = "Kora", .body = game}});
    // One line for each message: the kind, then the reason it is locked or else its text, then
    // what came with it. The sixth is empty because its file is named inside the seal but not
    // listed by the service, so neither the file nor a record of its key is kept.
    std::vector<std::string> shown;
    for (const auto& one : opened)
        shown.push_back(one.kind + " " + one.locked.value_or(one.body) + (one.plain ? " plain" : "") +
                        (one.game ? " " + one.game->title : "") + (one.files.empty() ? "" : " files"));
    EXPECT_THAT(shown, ElementsAre("GAME look Drumlin", "TEXT unreadable", "TEXT unreadable",
                                   "TEXT in the clear plain", "CALL missed", "TEXT ", "GAME look Drumlin"));
    EXPECT_EQ(service->take_all().size(), 2u); // the keys, the game
    EXPECT_FALSE(load_sealed_file_record(*core, "not listed"));
}

// The service could put a message into the wrong chat. The name of the chat that is being read
// decides whose keys are tried, not the name in the message, so Kora's words stay locked under
// "yuki".
TEST_F(SealingTest, NobodySpeaksInAnotherPersonsChat)
{
    auto yuki = people.add("yuki");
    ChatMessage koras{.with = "kora", .body = direct_text(*kora, *me, {.t = "from Kora"})};
    EXPECT_EQ(open_messages(*core, "yuki", {koras})[0].locked, "unreadable");
    auto chats = open_chats(*core, {{.with = {"kora"}, .last = koras}, {.with = {"yuki"}, .last = koras}});
    EXPECT_EQ(std::tuple(chats[0].last.body, chats[1].last.locked), std::tuple("from Kora", "unreadable"));
    // The account's own messages are tied to their reader too: what was sealed to Kora does not
    // open in Yuki's chat, though this PC wrote it.
    ChatMessage own{.mine = true, .body = direct_text(*me, *kora, {.t = "to Kora"})};
    EXPECT_EQ(
        std::tuple(open_one_message(*core, "kora", own).body, open_one_message(*core, "yuki", own).locked),
        std::tuple("to Kora", "unreadable"));
}

// Were the games fetched one after the other, the first answer would wait at the barrier for ever
// and the test would hang. The second reading must find all five kept, or the count at the end
// would be 11 and not 6.
TEST_F(SealingTest, GamesAreFetchedSideBySideAndKeptForSomeMinutes)
{
    std::vector<ChatMessage> messages;
    std::barrier together(5); // nobody's answer comes before all have asked
    for (std::string slug : {"a", "b", "c", "d", "e"}) {
        messages.push_back({.body = direct_text(*kora, *me, {.t = slug, .g = slug})});
        service->answer("GET /app/games/" + slug, [&together, slug](const HttpRequest&) {
            together.arrive_and_wait();
            return HttpAnswer{.status = 200, .body = to_json(GameInfo{{slug, slug + "!"}})};
        });
    }
    for (int reading = 0; reading < 2; ++reading)
        for (const auto& message : open_messages(*core, "kora", messages))
            EXPECT_EQ(message.game.value().title, message.body + "!");
    EXPECT_EQ(service->take_all().size(), 6u); // the keys, five games
}

// A message sealed to keys that this PC lacks may mean that the account has newer ones. Asking is
// limited: three such messages in the same minute cost one request.
TEST_F(SealingTest, AMessageForOtherKeysOfTheAccountMakesThisPcLookForNewerOnes)
{
    auto of_account = [&](std::uint32_t generation) {
        return OwnIdentity{"sam", generate_e2e_identity(generation).value(), me->user_id};
    };
    auto earlier = of_account(1), newer = of_account(2);
    auto locked = [&](const OwnIdentity& reader) {
        return open_one_message(*core, "kora", {.body = direct_text(*kora, reader, {.t = "hi"})}).locked;
    };
    E2eMine mine{own_id, published_identity(*me)};
    account.set(mine);
    for (int message = 0; message < 3; ++message)
        EXPECT_EQ(locked(earlier), "unreadable");
    EXPECT_EQ(asked("GET /app/e2e/me"), 1u);

    // The account has changed, but the last answer is less than a minute old, so the message is
    // still just unreadable. After the clock moves, the PC asks again, finds keys that are not its
    // own and wants to be set up.
    mine.identity = published_identity(newer);
    account.set(mine);
    EXPECT_EQ(locked(newer), "unreadable");
    clock->advance(Minutes(1));
    EXPECT_EQ(locked(newer), "setup");
    EXPECT_EQ(e2e_status_snapshot(*core).state, "restore");
}

// While "r1" is still being answered, three more messages are started. They have to wait for it
// and then for one another, so the counter must be 1 on every arrival, and the order of arrival
// must be that of the start.
TEST_F(SealingTest, MessagesToOnePersonLeaveOneAfterTheOther)
{
    std::vector<std::jthread> writers;
    Guarded<std::vector<std::string>> arrived;
    std::atomic<int> on_their_way = 0;
    service->answer("POST /app/messages", [&](const HttpRequest& request) {
        EXPECT_EQ(++on_their_way, 1);
        arrived.lock()->push_back(read_json(request.body)["ref"]);
        // Holds for "r1" alone, as the writers exist from then on. Its own key request is cleared
        // away first, so that the await below sees those of the writers.
        if (writers.empty()) {
            service->take_all();
            for (auto reference : {"r2", "r3", "r4"}) {
                writers.emplace_back([&, reference] {
                    EXPECT_TRUE(seal_and_send_message(*core, {"kora", "hi", reference}));
                });
                // The next writer starts when this one has got as far as its key request. Without
                // the wait the threads could line up in any order.
                service->await("POST /app/e2e/keys");
            }
        }
        --on_their_way;
        return HttpAnswer{.status = 200, .body = to_json(ChatMessage{.with = "kora", .mine = true})};
    });
    EXPECT_TRUE(seal_and_send_message(*core, {"kora", "hi", "r1"}));
    // Joins the threads, so that every message has arrived before the list is read.
    writers.clear();
    EXPECT_THAT(arrived.copy(), ElementsAre("r1", "r2", "r3", "r4"));
}

// The second message begins while the first is on its way and is held at its look-up of keys until
// the first has failed. The failure must not be passed on to it.
TEST_F(SealingTest, AMessageGoesWhenTheLineIsBackAfterTheOneBeforeItHasFailed)
{
    std::jthread writer;
    service->answer("POST /app/messages", [&](const HttpRequest&) {
        service->take_all();
        service->hold("POST /app/e2e/keys");
        writer = std::jthread([&] { EXPECT_TRUE(seal_and_send_message(*core, {"kora", "second", "r2"})); });
        service->await("POST /app/e2e/keys");
        return HttpAnswer{.status = 503};
    });
    EXPECT_FALSE(seal_and_send_message(*core, {"kora", "first", "r1"}));
    // Set before the look-up gets its answer, since the second message goes on from there. Its
    // thread is joined when the test ends, so its own check has run by then.
    service->answer("POST /app/messages", to_json(ChatMessage{.with = "kora", .mine = true}));
    service->answer("POST /app/e2e/keys", "", 503); // those that it knows will do
}

// Both early messages leave, although the account changed its keys between them, because the clock
// has not moved since the check. A minute later the check is made again and sending stops before
// anything is posted.
TEST_F(SealingTest, KeysThatTheAccountHasGivenUpAreNotSealedWithForLong)
{
    auto send = [&] { return seal_and_send_message(*core, {"kora", "hi", "r1"}); };
    account.set({own_id, published_identity(*me)});
    (void)send();
    account.set({own_id, published_identity({"sam", generate_e2e_identity(2).value(), me->user_id})});
    (void)send();
    EXPECT_EQ(asked("POST /app/messages"), 2u);
    clock->advance(Minutes(1));
    EXPECT_THAT(send().error().message(), testing::StartsWith("This account has encryption keys that"));
    EXPECT_EQ(asked("POST /app/messages"), 0u);
}

// Two messages name the same file with different keys, and the later key is the right one. A
// record that is already there must not keep it out, and once it has opened the file it is the one
// in the record.
TEST_F(SealingTest, TheKeyThatOpensAFileComesFirstAndOldKeysGo)
{
    auto receive = [&](std::string id, char key) {
        open_one_message(*core, "kora",
                         {.body = direct_text(*kora, *me, with_file(id, key)), .files = {{id}}});
    };
    receive("f1", 'w');
    service->answer("GET /app/messages/files/f1",
                    *seal_file_stream({Secret(Bytes(32, 'r')), "ppppppp"}, "lines"));
    EXPECT_THAT(open_chat_file(*core, "f1", 5).error().message(),
                testing::StartsWith("That file could not be opened"));
    receive("f1", 'r');
    EXPECT_EQ(open_chat_file(*core, "f1", 5), "lines");
    EXPECT_EQ(load_sealed_file_record(*core, "f1")->key.reveal(), base64_encode(Bytes(32, 'r')));

    // The clock makes "f1" one second older than "f12". After 100 days exactly, "f12" stays and
    // "f1" goes, and so does the damaged record. Each of the three names begins with the one
    // before, so removing by prefix would take too much.
    clock->advance(Seconds(1));
    receive("f12", 'k');
    (void)core->store->kv_set("e2e.file.f", "damaged");
    clock->advance(Hours(100 * 24));
    purge_old_sealed_file_records(*core);
    EXPECT_THAT(core->store->kv_prefix("e2e.file."), ElementsAre(testing::Key("e2e.file.f12")));
}

// Sharing a key succeeds unless a test says otherwise. start() makes a new service without this
// answer, so a test that calls it has to set the answer again.
class ChannelsTest : public SealingTest {
protected:
    const std::string channel = "c1", get = "GET /app/community/channels/c1/keys",
                      post = "POST /app/community/channels/c1/keys";

    ChannelsTest() { service->answer(post, "", 204); }

    // Gives the state or the error as text, so one comparison covers both. The answer stays for
    // later requests until another replaces it.
    std::string sync(const ChannelKeysWire& state)
    {
        service->answer(get, to_json(state));
        auto synced = sync_channel_keys(*core, channel);
        return synced ? to_json(*synced) : synced.error().text();
    }
    // "2 kora sam": the epoch and who got its key.
    std::vector<std::string> posted()
    {
        std::vector<std::string> lines;
        for (const auto& one : service->take_all())
            if (auto body = one.body(); one.request == post) {
                lines.push_back(body["epoch"].dump());
                for (const auto& envelope : body["envelopes"])
                    lines.back() += " " + envelope["username"].get<std::string>();
            }
        return lines;
    }
};

// A person without keys is left out and not counted, and one whose keys changed is reported once
// and gets no key, even when listed twice. Somebody missing gets the key of every epoch known
// here, so Yuki receives 1 and 2. The count "without" is still 2 then, as it is taken from what
// the service said.
TEST_F(ChannelsTest, KeysAreMadeSharedAndRenewedButNeverForChangedKeys)
{
    people.add("yuki");
    EXPECT_EQ(sync({.readers = {"sam", "kora", "nobody"}}),
              R"({"state":"ready","epoch":1,"without":0,"changed":[]})");
    people.add("kora");
    EXPECT_EQ(sync({.epoch = 1, .rotate = true, .readers = {"kora", "sam", "kora"}}),
              R"({"state":"ready","epoch":2,"without":0,"changed":["kora"]})");
    EXPECT_EQ(sync({.epoch = 2, .missing = {"kora", "yuki"}}),
              R"({"state":"ready","epoch":2,"without":2,"changed":["kora"]})");
    EXPECT_THAT(posted(), ElementsAre("1 kora sam", "2 sam", "1 yuki", "2 yuki"));

    // This PC has no key for epoch 5. It cannot hand one on and makes no next one, though asked
    // to, until the service calls the channel orphaned: then it goes on with 6.
    EXPECT_EQ(sync({.epoch = 5, .rotate = true, .missing = {"yuki"}}),
              R"({"state":"waiting","epoch":5,"without":1,"changed":[]})");
    EXPECT_THAT(current_channel_key(*core, channel).error().message(),
                testing::StartsWith("This channel's key has not reached"));
    EXPECT_EQ(sync({.epoch = 5, .orphaned = true}),
              R"({"state":"ready","epoch":6,"without":0,"changed":[]})");
    // A refusal is tried once more, which is why "7 sam" is posted twice. The key of a refused
    // epoch is not kept, or messages could be sealed with a key that nobody else has.
    service->answer(post, "", 409);
    EXPECT_EQ(sync({.epoch = 6, .rotate = true}), "rejected:409");
    EXPECT_THAT(posted(), ElementsAre("6 sam", "7 sam", "7 sam"));
    EXPECT_FALSE(cached_channel_keys(*core, channel).keys.contains(7));
}

// New keys of the account cannot open what was wrapped for the old ones, so the channel's key is
// wrapped again. That has to outlast a failed request and a restart, and setup_e2e_keys takes it
// up again.
TEST_F(ChannelsTest, NewKeysOfTheAccountOpenWhatThisPcHadAKeyFor)
{
    auto place = people.add_channel(channel, *kora, *me);
    ASSERT_TRUE(sync_channel_keys(*core, channel));
    service->take_all();
    service->answer(post, "", 503); // The service is away just then, and the program ends.
    ASSERT_TRUE(reset_e2e_keys(*core));
    start();
    service->answer(post, "", 204);
    setup_e2e_keys(*core);
    auto body = service->await(post).body();
    auto renewed = loaded_e2e_identity(*core);
    // The new identity is both the reader and the signer here: the account wraps the key for
    // itself.
    auto opened = open_wrapped_channel_key(*renewed, {renewed->user_id, {renewed->keys.published.sign}},
                                           channel, {1, body["envelopes"][0]["wrapped"], "sam"});
    ASSERT_TRUE(opened);
    EXPECT_EQ(std::tuple(body["epoch"], opened->reveal()), std::tuple(1, place.key->reveal()));
    core.reset(); // waits for what still runs
    // The store is opened again to see that the earlier keys are gone once the channel has its new
    // envelope.
    start();
    EXPECT_THAT(core->store->kv_prefix("e2e.earlier"), testing::IsEmpty());
}

// Making new keys gives up the old ones, so it must first be known which channels need wrapping
// again. An error, a broken answer or an unknown signer at any step ends it with nothing published
// and the same identity in memory and in the keyring.
TEST_F(ChannelsTest, WithoutAnAnswerForEveryChannelNoNewKeysAreMade)
{
    const std::string busy = own_id, servers = "GET /app/community/servers",
                      busy_keys = "GET /app/community/channels/" + busy + "/keys",
                      people_keys = "POST /app/e2e/keys";
    auto published = published_identity(*me);
    account.set({published.userId, published});
    ASSERT_TRUE(store_e2e_identity_secret(Stay(*core), keyring_entry_of(*me)));
    auto entry = keyring_entry();
    auto reset = [&] { return reset_e2e_keys(*core); };

    service->answer(servers, "", 503);
    EXPECT_EQ(reset(), offline());
    service->answer(servers, R"([{"channels":)"); // and the connection breaks
    EXPECT_EQ(reset(), offline());
    service->answer(servers, R"([{"channels":[{"id":")" + busy + R"("}]}])");
    service->answer(busy_keys, "", 429);
    EXPECT_EQ(reset(), offline());
    service->answer(busy_keys, R"({"epoch":1,)");
    EXPECT_EQ(reset(), offline());
    auto place = people.add_channel(busy, *kora, *me);
    service->answer(people_keys, "", 503); // So nobody knows whose signature the channel's key bears.
    EXPECT_EQ(reset(), offline());
    EXPECT_EQ(std::tuple(asked("PUT /app/e2e/me"), loaded_e2e_identity(*core), keyring_entry()),
              std::tuple(0u, me, entry));

    service->answer(people_keys, to_json(PublishedKeys{{published_identity(*kora)}}));
    ASSERT_TRUE(reset());
    EXPECT_EQ(cached_channel_keys(*core, busy).keys.at(1)->reveal(), place.key->reveal());
}

// Yuki's keys are unknown and cannot be asked for, so the whole renewal is put off and she is not
// silently left out. With readers whose keys are already known it goes ahead in spite of the 429,
// and "Kora" and "kora" count as one person.
TEST_F(ChannelsTest, NoKeyIsMadeForItsMakerAloneWhereTheReadersKeysCannotBeHad)
{
    auto next = [&](std::vector<std::string> readers) {
        return sync({.epoch = 1, .rotate = true, .readers = std::move(readers)});
    };
    ASSERT_EQ(sync({.readers = {"sam", "kora"}}), R"({"state":"ready","epoch":1,"without":0,"changed":[]})");
    people.add("yuki");
    service->answer("POST /app/e2e/keys", "", 429);
    EXPECT_EQ(next({"kora", "sam", "yuki"}), "offline");
    EXPECT_EQ(next({"Kora", "kora", "sam"}), R"({"state":"ready","epoch":2,"without":0,"changed":[]})");
    EXPECT_THAT(posted(), ElementsAre("1 kora sam", "2 kora sam"));
}

// The account is asked before the next key is made. No answer and an answer with other keys both
// stop it, so the key of epoch 1 remains the one that was posted.
TEST_F(ChannelsTest, NoKeyIsMadeForAnIdentityThatTheAccountHasGivenUp)
{
    ASSERT_EQ(sync({}), R"({"state":"ready","epoch":1,"without":0,"changed":[]})");
    service->answer("GET /app/e2e/me", "", 503);
    EXPECT_EQ(sync({.epoch = 1, .rotate = true}), "offline");
    service->answer(
        "GET /app/e2e/me",
        to_json(E2eMine{own_id, published_identity({"sam", generate_e2e_identity(2).value(), me->user_id})}));
    EXPECT_THAT(sync({.epoch = 1, .rotate = true}),
                testing::HasSubstr("This account has encryption keys that"));
    EXPECT_THAT(posted(), ElementsAre("1 sam"));
}

// Kora passed the channel's key on and has other keys since. This PC has never known the earlier ones.
class RenewedFriendTest : public ChannelsTest {
protected:
    // Adding her again gives her new keys, so the earlier ones have to be copied first. The
    // channel's key is then passed on under the earlier signature, which is no longer published.
    Identity earlier = kora, renewed = people.add("kora");
    ChannelEpoch place = people.add_channel(channel, *earlier, *me);

    // Signs with the author's keys under any name, so a test can let one person speak as another.
    // A question mark means that the text opened but its writer is not confirmed.
    std::string open(const OwnIdentity& author, const std::string& name)
    {
        auto text = channel_text(author, place, {.t = "hi"});
        auto row = open_channel_items(*core, channel, "msg", {{"", text, name}}).front();
        return row.locked.value_or(row.text.value_or("")) + (row.unverified ? "?" : "");
    }
};

// The page cannot show that the channel's key is genuine, so it waits, while a key for epoch 2 is
// made for writing. Kora's message under her present keys then proves the old key, and the same
// page opens.
TEST_F(RenewedFriendTest, WhatOthersWroteOpensAndTheNextKeyIsMadeToWriteWith)
{
    auto page = *seal_group_doc(*earlier, place, "page");
    auto open_page = [&] { return open_channel_documents(*core, channel, {{"", page}}).front().locked; };
    EXPECT_EQ(open_page(), "keys");
    EXPECT_THAT(posted(), ElementsAre("2 sam"));
    EXPECT_EQ(current_channel_key(*core, channel)->epoch, 2u);
    EXPECT_EQ(open(*renewed, "kora"), "hi");
    EXPECT_EQ(open_page(), std::nullopt);
}

TEST_F(RenewedFriendTest, OnlyAWordWhoseSignatureCountsProvesTheKey)
{
    auto stranger = people.add("yuki");
    people.add("yuki");
    // The account's own earlier keys, which somebody may have got hold of.
    OwnIdentity mine_before{"sam", generate_e2e_identity(1).value(), me->user_id};
    (void)core->store->keep(
        "e2e.pin.own", accept_new_identity(pin_entry_for(mine_before.keys.published), me->keys.published));
    // These four must come before the proof, since it lasts. Signatures by replaced keys, by a
    // name without published keys or by the account's own earlier keys do not prove the channel's
    // key.
    EXPECT_EQ(open(*earlier, "kora"), "keys");
    EXPECT_EQ(open(*stranger, "yuki"), "keys");
    EXPECT_EQ(open(*renewed, "nobody"), "keys");
    EXPECT_EQ(open(mine_before, "sam"), "keys");
    // A word under the account's present keys does. From here on the earlier keys are good enough
    // for reading, and a writer without published keys is shown as unconfirmed.
    EXPECT_EQ(open(*me, "sam"), "hi");
    EXPECT_EQ(open(mine_before, "sam"), "hi");
    EXPECT_EQ(open(*renewed, "nobody"), "hi?");
}

// The reset wraps both keys again under the account's own new signature. That must not pass for
// proof of the first key: after the memory is cleared, it still takes a word from Kora's present
// keys.
TEST_F(RenewedFriendTest, BehindNewKeysOfTheAccountTheKeyIsStillThereAndStillToBeProved)
{
    ASSERT_TRUE(sync_channel_keys(*core, channel));
    posted();
    ASSERT_TRUE(reset_e2e_keys(*core));
    ChannelKeysWire state{.epoch = 2};
    for (int i = 0; i < 2; ++i) {
        auto body = service->await(post).body();
        state.mine.push_back({body["epoch"], body["envelopes"][0]["wrapped"], "sam"});
    }
    service->answer(get, to_json(state));
    core->e2e->held.lock()->channels.clear(); // as after a restart
    EXPECT_EQ(open(*earlier, "kora"), "keys");
    EXPECT_EQ(open(*renewed, "kora"), "hi");
}

// An unanswered look-up is not the same as a signature that fails. In the first case no new epoch
// is started, while in the second "2 sam" is posted.
TEST_F(RenewedFriendTest, WhileNobodysKeysCanBeHadTheChannelOnlyWaits)
{
    service->answer("POST /app/e2e/keys", "", 503);
    ASSERT_TRUE(sync_channel_keys(*core, channel));
    EXPECT_THAT(posted(), testing::IsEmpty());
}

// The keys by which Kora was verified still count when the service no longer lists her. Yuki's
// words under her name stay locked, and her own open without the question mark that an unknown
// writer gets.
TEST_F(ChannelsTest, WithholdingAVerifiedFriendsKeysLetsNobodySpeakForThem)
{
    auto yuki = people.add("yuki");
    auto place = people.add_channel(channel, *kora, *me);
    ASSERT_TRUE(trust_peer(*core, "kora", Trust::Verified));
    service->answer("POST /app/e2e/keys", to_json(PublishedKeys()));
    auto rows = open_channel_items(*core, channel, "msg",
                                   {{"", channel_text(*yuki, place, {.t = "hi"}), "kora"},
                                    {"", channel_text(*kora, place, {.t = "hi"}), "kora"}});
    EXPECT_EQ(std::tuple(rows[0].locked, rows[1].text, rows[1].unverified),
              std::tuple("unreadable", "hi", false));
}

TEST_F(ChannelsTest, ASlowerSyncDoesNotBringAnOlderKeyBack)
{
    people.add_channel(channel, *kora, *me, 1);
    // While this sync looks kora up, another one begins and ends with the next key.
    service->answer("POST /app/e2e/keys", [&](const HttpRequest&) {
        // Runs inside the other sync's look-up and ends first. It has no envelope or reader to
        // look up, or it would come back here without end.
        sync({.epoch = 1, .orphaned = true});
        return HttpAnswer{.status = 200, .body = to_json(PublishedKeys{{published_identity(*kora)}})};
    });
    ASSERT_TRUE(sync_channel_keys(*core, channel));
    EXPECT_EQ(cached_channel_keys(*core, channel).keys.size(), 2u);
    service->take_all();
    // The times add up: at 45 seconds exactly the last sync still counts and nothing is asked, and
    // one millisecond later there is one request.
    for (auto [passed, requests] : {std::pair(45'000, 0u), {1, 1u}}) {
        clock->advance(Milliseconds(passed));
        service->answer(get, to_json(ChannelKeysWire{.epoch = 2}));
        EXPECT_EQ(current_channel_key(*core, channel).value().epoch, 2u);
        EXPECT_EQ(asked(get), requests);
    }
}

// The same key under epoch 2 stands for one that has not reached this PC, which gives "keys". A
// wrong name, a broken envelope and a sealed text that is no proper payload all give "unreadable",
// and what was not sealed is passed through as it is.
TEST_F(ChannelsTest, AListOpensWithOneSyncAndOneLookUpAndEachRowSaysHowItWent)
{
    auto place = people.add_channel(channel, *kora, *me), later = place;
    later.epoch = 2;
    auto text = channel_text(*kora, place, {.t = "hi"});
    auto rows =
        open_channel_items(*core, channel, "msg",
                           {{"", text, "kora"},
                            {"", channel_text(*me, place, {.t = "mine"}), "sam"},
                            {"", text, "gone"},
                            {"", text, "sam"},
                            {"", "plain", "kora"},
                            {"", "e2g1.?", "kora"},
                            {"", channel_text(*kora, later, {}), "kora"},
                            {"", *seal_group_text(*kora, place, "msg", std::string(8000, '[')), "kora"},
                            {"", channel_text(*kora, place, with_file("f1", 'k')), "kora", {"f1"}}});
    std::vector<std::string> shown;
    for (const auto& row : rows)
        shown.push_back(row.locked.value_or(row.text.value_or("")) + (row.unverified ? "?" : "") +
                        (row.files.empty() ? "" : row.files[0].name));
    EXPECT_THAT(shown, ElementsAre("hi", "mine", "hi?", "unreadable", "plain", "unreadable", "keys",
                                   "unreadable", "a.txt"));
    EXPECT_EQ(service->take_all().size(), 2u);

    // Two pages of the unknown epoch lead to one request for keys between them, and do not keep
    // the page of the known epoch from opening.
    auto unknown = *seal_group_doc(*kora, later, "page");
    auto pages = open_channel_documents(
        *core, channel,
        {{"", unknown}, {"", unknown}, {"", *seal_group_doc(*kora, place, "page")}, {"", "AAAA"}});
    EXPECT_EQ(std::tuple(pages[1].locked, pages[2].bytes, pages[3].text),
              std::tuple("keys", base64_encode("page"), "AAAA"));
    EXPECT_EQ(asked(get), 1u);
}

}
}
