/*
 * Runs Handover against a scripted service, a recorded shell and a clock that the tests move by
 * hand. The fixture gives the link's routes their usual answers but holds the reads, so each test
 * chooses when the link changes state. The tests play the other device themselves: with its key
 * pair they build the same Meeting as the program, then seal or open the handoff. They cover which
 * keys are taken and given, refusals, the order of events, and announcements that arrive during
 * another flow.
 */
#include "e2e/handover/handover.h"

#include <thread>

#include "base/time.h"
#include "e2e/e2e_fixture.h"
#include "e2e/formats/handoff.h"

namespace pexlo {
namespace {

// The code on the screen needs a camera: scanning is tested with the whole program.
class HandoverTest : public E2eTest {
protected:
    const std::string id = "0a9f3c52-7d1e-4b6a-9c0d-5e8f7a6b4c3d", read = "GET /link/" + id,
                      join = "POST /link/" + id + "/join", approve = "POST /link/" + id + "/approve";
    Secret other{Bytes(32, 'o')}; // the other device's key for the link
    Bytes other_public = crypto::x25519_public(other);

    HandoverTest()
    {
        (void)shell.open({.label = "main"});
        // Ten minutes ahead, the span by which the expiry test later moves the clock.
        auto until = unix_to_rfc3339_utc(clock->unix_seconds() + 600);
        service->answer("POST /link", to_json(LinkMade{id, Secret("ticket"), until}));
        service->answer(
            "GET /link/announced",
            to_json(std::vector{LinkAnnounced{id, "Pocket", "ANDROID", until, base64_encode(other_public)}}));
        service->answer(join, "", 204);
        service->answer(approve, "{}");
        service->hold(read);
    }

    Handover& handover() { return *core->e2e->handover; }
    Bytes public_key_in(std::string_view request)
    {
        return *base64_decode(service->await(request).body().value("pub", ""));
    }

    // The flow changes on another thread, so this looks until the stage is a different one. It
    // measures real time, not the test's clock, and throws after a minute instead of hanging.
    LinkFlow after(std::string_view stage)
    {
        for (auto begun = std::chrono::steady_clock::now(); handover().flow().stage == stage;
             std::this_thread::yield())
            if (std::chrono::steady_clock::now() - begun > Minutes(1))
                throw std::runtime_error("the flow stays as it is");
        return handover().flow();
    }
};

TEST_F(HandoverTest, OnlyTheAccountsPublishedKeysAreTaken)
{
    auto old = publish_elsewhere(1), current = publish_elsewhere(2);
    // The account's current keys under another user id, so that nothing but the id can be the
    // reason for the refusal.
    auto strangers = *identity_from_secret(identity_secret_bytes(current.keys, Bytes(16, 's')).reveal());
    const struct {
        Handover::Way way;
        const OwnIdentity& handed;
        std::string_view outcome;
    } cases[] = {
        {Handover::Way::AskHolder, strangers, "What was handed over belongs to another account."},
        {Handover::Way::AskHolder, old, "The keys handed over are not the ones this account published."},
        {Handover::Way::ShowCodeToHolder, current,
         "The device that allowed this PC did not scan its code. Scan a new one, or press \"Ask my phone "
         "instead\" and allow it again."},
        {Handover::Way::AskHolder, current, "done"},
    };
    // The case that succeeds has to be last: each round first expects an empty keyring, and this
    // one fills it.
    for (const auto& [way, handed, outcome] : cases) {
        EXPECT_EQ(keyring_entry(), "");
        service->hold(read);
        EXPECT_EQ(handover().start(way).value().qr.has_value(), way == Handover::Way::ShowCodeToHolder);
        // Leaves `scanned` out, like a holder that saw no code. That is why the third case fails
        // although it hands over the current keys.
        Meeting meeting{*uuid_bytes(id), public_key_in("POST /link"), other_public};
        service->answer(read,
                        to_json(LinkRead{
                            "DONE", {}, *seal_handoff(meeting, other, handed), base64_encode(other_public)}));
        auto flow = after("showing");
        // Compares the problem if there is one and the stage otherwise, so one column of the table
        // serves both.
        EXPECT_EQ(flow.problem.value_or(flow.stage), outcome);
    }
    EXPECT_EQ(loaded_e2e_identity(*core)->keys.published, current.keys.published);
    EXPECT_NE(keyring_entry(), "");
}

TEST_F(HandoverTest, APhoneWithoutProofGetsNothing)
{
    ASSERT_TRUE(handover().start(Handover::Way::ShowCodeToNewcomer));
    // Nobody has joined yet, so allow() has nothing to confirm and leaves the flow as it was.
    EXPECT_EQ(handover().allow().stage, "showing");
    // This proof covers the right id and both public keys; only the secret from the code is
    // missing.
    auto without_secret = crypto::hmac_sha256("", "pexlo-link-proof-v1" + *uuid_bytes(id) + other_public +
                                                      public_key_in("POST /link"));
    service->answer(read, to_json(LinkRead{"JOINED", LinkNewcomer{"Thief", "", base64_encode(other_public),
                                                                  base64_encode(without_secret)}}));
    EXPECT_EQ(after("showing").problem, spelling(LinkError::Proof));
    EXPECT_EQ(handover().allow().stage, "failed");
    EXPECT_EQ(asked(approve), 0u);
}

TEST_F(HandoverTest, TheKeysGoToTheDeviceThatWasShownAndARefusalBuysAMinute)
{
    // Returns before the service is asked. So do the call during the open question and the one
    // within the minute, which leaves a single request to be counted below.
    handover().join_announced(); // without keys
    setup_e2e_keys(*core);
    link_poll_announced(*core);
    service->await(read);
    handover().join_announced(); // while one is under way
    handover().cancel();
    // One second short of the minute; the second that is added later makes it exactly 60, which is
    // enough.
    clock->advance(Seconds(59));
    handover().join_announced();
    EXPECT_EQ(handover().allow().stage, "idle");
    EXPECT_EQ(asked("GET /link/announced"), 1u);

    clock->advance(Seconds(1));
    // Another device's key and name arrive while the question about "Pocket" is open. Only a flow
    // at "showing" takes a newcomer from a read, so the question, its digits and the key must
    // stay.
    service->answer(read,
                    to_json(LinkRead{"JOINED", LinkNewcomer{"Thief", "", base64_encode(Bytes(32, 't'))}}));
    link_poll_announced(*core);
    // This PC is the holder here, so the other device's key comes first.
    Meeting meeting{*uuid_bytes(id), other_public, public_key_in(join)};
    service->await(read);
    auto flow = handover().flow();
    EXPECT_EQ(std::tuple(flow.stage, flow.code, flow.device->name),
              std::tuple("confirm", meeting_digits(meeting), "Pocket"));
    EXPECT_EQ(handover().allow().stage, "done");
    auto handed = open_handoff(meeting, other, service->await(approve).body().value("handoff", ""));
    EXPECT_EQ(handed.value().keys.published, loaded_e2e_identity(*core)->keys.published);
    EXPECT_FALSE(e2e_status_snapshot(*core).recoveryPending);
    for (const auto& event : shell.take_events())
        EXPECT_EQ(event.window, event.name.starts_with("link:") ? "main" : "") << event.name;
}

TEST_F(HandoverTest, AnEarlierQuestionsEndIsNeverToldAfterTheNextQuestion)
{
    setup_e2e_keys(*core);
    link_poll_announced(*core);
    service->await(read);
    // Runs in the middle of telling that the first question has ended. It lets the next question
    // come up on another thread and then dawdles, which gives "link:asked" every chance to
    // overtake.
    shell.on_sending = [this](const SentEvent& event) {
        if (event.name != "link:changed")
            return;
        service->hold(read);
        link_poll_announced(*core);
        service->await("GET /link/announced");
        std::this_thread::sleep_for(Milliseconds(100)); // as on a busy PC
    };
    service->take_all();
    service->answer(read, to_json(LinkRead{"EXPIRED"}));
    service->await(read);
    EXPECT_EQ(handover().flow().stage, "confirm");
    std::vector<std::string> told;
    for (const auto& event : shell.take_events())
        if (event.name.starts_with("link:"))
            told.push_back(event.name);
    EXPECT_THAT(told, testing::ElementsAre("link:asked", "link:changed", "link:asked"));
}

TEST_F(HandoverTest, AQuestionThatCameMeanwhileIsAskedOnceThePhonesCodeIsClosedOrHasExpired)
{
    setup_e2e_keys(*core);
    // The announcement comes while this PC's own code is showing, and no join may go out until
    // that code is closed by the user or runs out.
    for (bool closes : {true, false}) {
        service->hold(read);
        ASSERT_TRUE(handover().start(Handover::Way::ShowCodeToNewcomer));
        service->await(read);
        handover().join_announced();
        EXPECT_EQ(asked(join), 0u);
        if (closes)
            handover().cancel();
        else
            service->answer(read, [first = true](const HttpRequest&) mutable {
                // Just the first read is told "EXPIRED"; later ones get no answer, so the question
                // that follows is not ended as well.
                return std::exchange(first, false)
                           ? std::optional(HttpAnswer{.status = 200, .body = to_json(LinkRead{"EXPIRED"})})
                           : std::nullopt;
            });
        service->await(join);
    }
}

TEST_F(HandoverTest, ADeviceThatAsksAnewBeforeItsFirstRequestIsAnsweredIsAskedAbout)
{
    setup_e2e_keys(*core);
    // With the join held, the link is claimed but its stage is still "idle". The second
    // announcement must be remembered then, and fetched once the 404 has ended the first link.
    service->hold(join);
    link_poll_announced(*core);
    service->await(join);
    handover().join_announced();
    service->answer(join, "", 404); // the first request has ended
    service->await(join);
}

TEST_F(HandoverTest, ABurstOfAnnouncementsIsReadTogether)
{
    setup_e2e_keys(*core);
    service->hold("GET /link/announced");
    link_poll_announced(*core);
    service->await("GET /link/announced");
    // The first poll is already at the service, so one of these hundred waits behind it and the
    // others return at the flag. That makes two requests in all; both are awaited, and none may be
    // left over.
    for (int i = 0; i < 100; ++i)
        link_poll_announced(*core);
    service->answer("GET /link/announced", "[]");
    service->await("GET /link/announced"); // what came meanwhile
    core.reset();                          // waits for all of them
    EXPECT_EQ(asked("GET /link/announced"), 0u);
}

TEST_F(HandoverTest, AFlowOutlastsAnAbsentServiceButNotItsTimeOrItsAccount)
{
    service->answer(read, "", 503);
    ASSERT_TRUE(handover().start(Handover::Way::AskHolder));
    auto reading = service->await(read);
    // The link has ten minutes left, but one read waits 15 seconds at most; the time-out adds
    // another 15.
    EXPECT_EQ(std::pair(reading.query, reading.http.time_out),
              std::pair(std::string("wait=15&seen=OPEN"), Milliseconds(Seconds(30))));
    // In place of the session.
    EXPECT_THAT(reading.http.headers, testing::ElementsAre(testing::Pair("X-Pexlo-Link", "ticket")));
    // The sleeper is the reading thread in its pause after the 503. Only once it sleeps does
    // moving the clock wake it past the deadline.
    clock->await_sleepers(1);
    EXPECT_EQ(handover().flow().stage, "showing");
    clock->advance(Minutes(10));
    EXPECT_EQ(after("showing").stage, "expired");
    ASSERT_TRUE(handover().start(Handover::Way::AskHolder));
    core->sign_out(SignOut::ByPerson);
    EXPECT_EQ(to_json(handover().flow()), to_json(LinkFlow()));
}

}
}
