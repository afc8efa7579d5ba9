/*
 * Plays the other side of a call and the call's page against a real Calls: signals come in through
 * the connection's event, the page's part goes through set_active, say and drain, and results are
 * read from the fake service, shell and sound. Time moves only when a test advances the manual
 * clock, and a sleeper has to be there before the advance, hence the waits for sleepers. Taking a
 * request removes it, so a test reads them in the order they went out, and an empty take_all after
 * the core is destroyed shows that nothing more was said or recorded. The last tests press keys
 * instead.
 */
#include "calls/calls_fixture.h"
#include "connection/people.h"

#include "base/text.h"

namespace pexlo {

using testing::ElementsAre, testing::IsEmpty;

namespace {

class RingingTest : public CallsTest {
protected:
    // The sender is made known first, then the event is emitted. Tests look at the outcome
    // straight after this returns, so they count on the handlers having run by then.
    void signal(std::string from, std::string call, std::string kind, std::optional<std::string> payload = {})
    {
        core->connection->people->remember({from, "Somebody"});
        core->connection->call_signal_came.emit({++last_id_, from, call, kind, std::move(payload)});
    }
    // The note is up once the ringing's time runs.
    void ring(std::string from, std::string call, int earlier_rings = 0)
    {
        signal(from, call, "invite");
        // Sleepers of earlier calls stay on the clock until it moves, so a test that has already
        // rung says how many to count besides the new one.
        clock->await_sleepers(earlier_rings + 1);
    }
    // Each waiting kind is followed by a space and the accepted call's id comes last: "invite
    // call-one" is one signal and an accepted call, "offer " is one signal and none accepted.
    std::string drained(const std::string& username)
    {
        auto drain = core->calls->drain(username);
        std::string kinds;
        for (const auto& one : drain.signals)
            kinds += one.kind + " ";
        return kinds + drain.accepted.value_or("");
    }
    std::string next_signal()
    {
        auto body = service->await("POST /app/calls/signal").body();
        return fmt::format("{} {} to {}", body.value("kind", ""), body.value("callId", ""),
                           body.value("to", ""));
    }
    // As the call's page does.
    std::string say(const std::string& kind, const std::string& call, const std::string& to = "kora")
    {
        (void)core->calls->say(to, call, kind, std::nullopt);
        // Takes the signal's own request away, so that the next look finds what Calls sends by
        // itself.
        return next_signal();
    }
    // Not the opposite of is_quiet: with sound but no note, as during a game, both are false.
    bool rings() { return sound->playing && shell.window("call-toast") && core->calls->ringing(); }
    bool is_quiet() { return !sound->playing && !shell.window("call-toast") && !core->calls->ringing(); }

private:
    // Goes on rising through start(), so an invitation that is repeated has a new signal id and
    // can be recognised only by its call's id.
    std::int64_t last_id_ = 0;
};

}

TEST_F(RingingTest, EndsOnlyWithItsOwnCallAndLeavesNothingForTheCallBack)
{
    ring("kora", "call-one");
    EXPECT_EQ(sound->played.copy().at(0).waveform.samples.size(), 48'640);
    // Three near misses that must leave the ringing alone: the right person with another call, the
    // right call from another person, and the same invitation again. Only the third person's
    // invitation is answered, with "busy".
    signal("kora", "call-two", "cancel");
    signal("sam", "call-one", "cancel");
    signal("kora", "call-one", "invite");
    signal("sam", "call-three", "invite");
    EXPECT_EQ(next_signal(), "busy call-three to sam");
    EXPECT_TRUE(rings());
    ASSERT_TRUE(shell.window("call-kora"));
    EXPECT_FALSE(shell.window("call-kora")->visible());

    // Person and call both match now, so the sound, the note, the hidden window and the queued
    // invitation all go. A call back then finds no old invitation in the queue, and a late answer
    // gets a 404.
    signal("kora", "call-one", "cancel");
    EXPECT_TRUE(is_quiet());
    EXPECT_FALSE(shell.window("call-kora"));
    EXPECT_THAT(sent("call:ringing-ended"), ElementsAre("\"call-one\""));
    EXPECT_EQ(drained("kora"), "");
    EXPECT_EQ(core->calls->answer("call-one", true).error().text(), "rejected:404");
}

TEST_F(RingingTest, TheNoteWaitsForTheGameAndTheRingingGivesUp)
{
    core->toasts->style.lock()->over_games = false;
    pc.desktop->in_full_screen = true;
    ring("kora", "call-one");
    EXPECT_TRUE(sound->playing);
    EXPECT_FALSE(shell.window("call-toast"));

    pc.desktop->in_full_screen = false;
    clock->advance(Milliseconds(500));
    // The watcher must be asleep again before the next advance, or its new sleep would start too
    // late to be covered by it.
    clock->await_sleepers(1);
    EXPECT_TRUE(rings());
    // 500 and 44,500 milliseconds make 45 seconds since the ringing began: the time the note
    // waited for the game counts too.
    clock->advance(Milliseconds(44'500));
    while (!shell.count("call:ringing-ended"))
        std::this_thread::yield();
    EXPECT_TRUE(is_quiet());
}

TEST_F(RingingTest, AnAnsweredCallReachesItsWindowOnceAndEndsWithIt)
{
    ring("toast", "call-one");
    // A window that saw it ring and was closed takes nothing from the next one.
    ASSERT_TRUE(core->windows->open_call("toast", "Toast", "voice"));
    EXPECT_EQ(drained("toast"), "invite ");
    shell.window(call_window_label("toast"))->destroy();
    // Ringing belongs to Calls and not to the window, so closing the window does not decline.
    EXPECT_TRUE(rings());

    ASSERT_TRUE(core->calls->answer("call-one", true));
    EXPECT_TRUE(is_quiet());
    signal("sam", "call-two", "invite");
    EXPECT_EQ(next_signal(), "busy call-two to sam");
    EXPECT_EQ(drained("sam"), "");
    // The invitation was drained once already, by the window that closed. The one that takes the
    // call over gets it again, with the accepted id, and the drain after that is empty.
    EXPECT_EQ(drained("toast"), "invite call-one");
    EXPECT_EQ(drained("toast"), "");

    core->calls->set_active("toast", "call-one");
    EXPECT_EQ(drained("toast"), "") << "its page may crash and ask again: nothing rings any more";
    EXPECT_EQ(say("accept", "call-one", "toast"), "accept call-one to toast");
    signal("toast", "call-one", "candidate");
    shell.window(call_window_label("toast"))->destroy();
    // The accept was said, so closing the window hangs up. The candidate still queued is dropped
    // with the call.
    EXPECT_EQ(next_signal(), "hangup call-one to toast");
    EXPECT_EQ(sent("call:active").back(), R"({"active":false,"username":"toast"})");
    EXPECT_EQ(drained("toast"), "");
    core.reset();
    EXPECT_THAT(service->take_all(), IsEmpty()); // the record is the caller's
}

TEST_F(RingingTest, OfTwoPcsThatAnswerTheSlowerOneLeavesTheLineAlone)
{
    struct Case {
        bool answered;
        std::string accepted, heard, at_the_end;
    };
    // The offer's "accepted" is compared with the payload this PC sent in its accept. The same
    // payload, or none after an accept, lets the offer through, and the end is a hangup. A foreign
    // payload, or no accept from here, turns the offer into "cancel" for the page, and nothing is
    // said at the end, since that would cut off the PC that has the call.
    for (const auto& [answered, accepted, heard, at_the_end] :
         {Case{true, "this PC", "offer ", "hangup call-one to kora"},
          Case{true, "", "offer ", "hangup call-one to kora"}, // an earlier version does not say
          Case{true, "another PC", "cancel ", ""}, Case{false, "", "cancel ", ""}}) {
        SCOPED_TRACE(accepted);
        ring("kora", "call-one");
        ASSERT_TRUE(core->calls->answer("call-one", true));
        core->calls->set_active("kora", "call-one");
        json offer = {{"sdp", ""}};
        if (!accepted.empty())
            offer["accepted"] = accepted;
        // The payload of the accept is chosen by Calls, so the test can only read it from the
        // request and send it back.
        if (answered) {
            (void)core->calls->say("kora", "call-one", "accept", std::nullopt);
            auto payload = service->await("POST /app/calls/signal").body()["payload"];
            if (accepted == "this PC")
                offer["accepted"] = payload;
        }
        signal("kora", "call-one", "offer", write_json(offer));
        EXPECT_EQ(drained("kora"), heard);
        core->calls->set_active("kora", std::nullopt);
        if (!at_the_end.empty()) {
            EXPECT_EQ(next_signal(), at_the_end);
        }
        core.reset();
        EXPECT_THAT(service->take_all(), IsEmpty());
        start();
    }
}

TEST_F(RingingTest, DecliningHoldsWhateverTheServiceSays)
{
    service->answer("POST /app/calls/signal", "{}", 403);
    ring("kora", "call-one");
    EXPECT_TRUE(core->calls->answer("call-one", false));
    EXPECT_TRUE(is_quiet());
    EXPECT_THAT(sent("call:declined"), ElementsAre("\"call-one\""));
    EXPECT_EQ(service->await("POST /app/calls/signal").http.body,
              R"({"callId":"call-one","kind":"decline","payload":null,"to":"kora"})");
    // A declined call is recorded by the side that declines, even when the service refuses the
    // signal. The caller's side therefore writes nothing after a "decline".
    EXPECT_EQ(service->await("POST /app/calls/record").body()["outcome"], "declined");
    EXPECT_EQ(drained("kora"), "");
    EXPECT_TRUE(core->api->has_token());
}

TEST_F(RingingTest, ACallerWhoseWindowOrProgramIsClosedStillHangsUpAndRecords)
{
    ASSERT_TRUE(core->windows->open_call("kora", "Kora", "voice"));
    core->calls->set_active("kora", "call-one");
    say("invite", "call-one");
    signal("kora", "call-one", "accept");
    core->calls->note_connected();
    // The seconds in the record run from note_connected, so these 75 are what it must hold.
    clock->advance(Seconds(75));
    shell.window("call-kora")->destroy();
    EXPECT_EQ(next_signal(), "hangup call-one to kora");
    EXPECT_EQ(service->await("POST /app/calls/record").http.body,
              R"({"outcome":"ended","ref":"call-one","seconds":75,"to":"kora"})");

    core->calls->set_active("kora", "call-two");
    say("invite", "call-two");
    core->ending.emit();
    // The second call was invited but not accepted, so its end is "cancel" and "missed" where the
    // first had "hangup" and "ended".
    EXPECT_EQ(next_signal(), "cancel call-two to kora");
    EXPECT_EQ(service->await("POST /app/calls/record").body()["outcome"], "missed");
}

TEST_F(RingingTest, WhatIsSaidAndWrittenAtTheEndDependsOnWhatTheOtherSideSaid)
{
    struct Case {
        std::string heard, said, outcome;
    };
    // An accept turns the last word from "cancel" into "hangup", and a hangup from the other side
    // makes it needless. A "decline" alone leaves the record to the decliner, but after an accept
    // it changes nothing. No case calls note_connected, so even an accepted call is written as
    // "missed".
    for (const auto& [heard, said, outcome] :
         {Case{"busy", "cancel", "missed"}, Case{"decline", "cancel", ""},
          Case{"accept hangup", "", "missed"}, Case{"accept decline", "hangup", "missed"}}) {
        SCOPED_TRACE(heard);
        core->calls->set_active("kora", "call-one");
        say("invite", "call-one");
        for (auto kind : split(heard, ' '))
            signal("kora", "call-one", std::string(kind));
        core->calls->set_active("kora", std::nullopt);
        if (!said.empty()) {
            EXPECT_EQ(next_signal(), said + " call-one to kora");
        }
        if (!outcome.empty()) {
            EXPECT_EQ(service->await("POST /app/calls/record").body()["outcome"], outcome);
        }
        core.reset();
        EXPECT_THAT(service->take_all(), IsEmpty());
        start();
    }
}

TEST_F(RingingTest, ACallGivenUpWhileItsInvitationIsOnItsWayIsCancelledAfterwards)
{
    std::promise<void> cancelled;
    bool overtaken = false;
    service->answer("POST /app/calls/signal", [&](const HttpRequest& request) {
        if (request.body.contains("cancel")) {
            cancelled.set_value();
        } else {
            // Runs inside the invitation's own request, so set_active must return without waiting
            // for that request, or both would hang. The cancel has to wait instead: arriving
            // first, it would find nothing to cancel, and the invitation would then ring for a
            // dead call. The promise serves one cancel and one invitation; a second of either
            // would throw.
            core->calls->set_active("kora", std::nullopt);
            overtaken = cancelled.get_future().wait_for(Milliseconds(100)) == std::future_status::ready;
        }
        return HttpAnswer{.status = 200};
    });
    core->calls->set_active("kora", "call-one");
    say("invite", "call-one");
    EXPECT_EQ(next_signal(), "cancel call-one to kora");
    EXPECT_FALSE(overtaken);
    EXPECT_EQ(service->await("POST /app/calls/record").body()["outcome"], "missed");
}

TEST_F(RingingTest, ACallThatAnotherReplacesIsHungUpAndWritten)
{
    core->calls->set_active("kora", "call-one");
    say("invite", "call-one");
    signal("kora", "call-one", "accept");
    core->calls->set_active("kora", "call-two"); // its page has crashed, and calls again
    EXPECT_EQ(next_signal(), "hangup call-one to kora");
    EXPECT_EQ(service->await("POST /app/calls/record").body()["ref"], "call-one");
}

TEST_F(RingingTest, ACallToSomebodyElseEndsTheEarlierOneOnBothSides)
{
    ASSERT_TRUE(core->windows->open_call("kora", "Kora", "voice"));
    core->calls->set_active("kora", "call-one");
    say("invite", "call-one");
    // Empties the shell's events of every name, so that the check below sees only what the second
    // call causes.
    sent("call:signal");
    core->calls->set_active("sam", "call-two");
    EXPECT_EQ(next_signal(), "cancel call-one to kora");
    EXPECT_THAT(sent("call:signal"), ElementsAre(testing::AllOf(testing::StartsWith("call-kora "),
                                                                testing::HasSubstr(R"("callId":"call-one")"),
                                                                testing::HasSubstr(R"("kind":"hangup")"))));
    // Arrives late, for a call that is no longer the active one, and must not end the call that
    // replaced it.
    core->calls->set_active("kora", std::nullopt); // as its page does then
    EXPECT_EQ(core->calls->talking_to(), "sam");
}

TEST_F(RingingTest, WhatIsNotTakenIsSaidAgainWhileTheCallIsOn)
{
    service->answer("POST /app/calls/signal", "", 502);
    core->calls->set_active("kora", "call-one");
    // On its own thread, because say sleeps on the clock between attempts and the test has to move
    // it.
    auto invited = std::async(std::launch::async,
                              [&] { return core->calls->say("kora", "call-one", "invite", std::nullopt); });
    // The pauses double: attempts at 0, 1 and 3 seconds, then a wait of 4. The call ends during
    // that wait, so say wakes, makes no fourth attempt and returns the offline error.
    for (int pause : {1, 2}) {
        EXPECT_EQ(next_signal(), "invite call-one to kora");
        clock->await_sleepers(1);
        clock->advance(Seconds(pause));
    }
    EXPECT_EQ(next_signal(), "invite call-one to kora");
    core->calls->set_active("kora", std::nullopt);
    clock->await_sleepers(1);
    clock->advance(Seconds(4));
    EXPECT_EQ(invited.get().error(), offline().error());

    // The cancel waits until the invitation has been given up, then has attempts of its own,
    // beginning again with a pause of one second, although the call is no longer on.
    EXPECT_EQ(next_signal(), "cancel call-one to kora");
    service->answer("POST /app/calls/signal", "");
    clock->await_sleepers(1);
    clock->advance(Seconds(1));
    EXPECT_EQ(next_signal(), "cancel call-one to kora");
    EXPECT_EQ(service->await("POST /app/calls/record").body()["outcome"], "missed");
}

TEST_F(RingingTest, ACallBackIsNotLostWithAWindowThatCloses)
{
    ASSERT_TRUE(core->calls->open("kora", "voice"));
    clock->advance(Seconds(60));
    // The window is there already, so it is told by an event, and the wish is also kept in case it
    // closes before acting on it.
    ASSERT_TRUE(core->calls->open("kora", "voice"));
    EXPECT_THAT(sent("call:wanted"), ElementsAre("call-kora \"voice\""));
    shell.window("call-kora")->destroy();
    // The window comes back from another thread, hence the waiting.
    while (!shell.window("call-kora"))
        std::this_thread::yield();
    clock->advance(Seconds(1));
    // One wish brings back one window; this close is final.
    shell.window("call-kora")->destroy();
    EXPECT_FALSE(shell.window("call-kora"));
}

TEST_F(RingingTest, AnInvitationThatComesTwiceRingsOnce)
{
    ring("kora", "call-one");
    signal("kora", "call-one", "cancel");
    signal("kora", "call-one", "invite");
    EXPECT_TRUE(is_quiet());
    // The clock has not moved since the first call, so this waits for three sleepers in all.
    ring("kora", "call-two", 2); // the first one's note is watched too
    EXPECT_TRUE(rings());
}

TEST_F(RingingTest, CallingSomebodyElseTurnsTheRingingCallAway)
{
    ring("kora", "call-one");
    core->calls->set_active("sam", "call-two");
    EXPECT_TRUE(is_quiet());
    EXPECT_EQ(next_signal(), "busy call-one to kora");
}

TEST_F(RingingTest, QueuesAreBoundedInLengthAndAge)
{
    signal("kora", "call-one", "state");
    // With the "state" before them these make 301, one over the limit, and the oldest is dropped.
    for (int i = 0; i < 300; ++i)
        signal("kora", "call-one", "candidate");
    auto kept = core->calls->drain("kora").signals;
    ASSERT_EQ(kept.size(), 300);
    EXPECT_EQ(kept.front().kind, "candidate");

    signal("kora", "call-one", "state");
    clock->advance(Seconds(1));
    signal("kora", "call-one", "answer");
    // At the drain "state" is 120 seconds old and gone, while "answer", at 119, is still kept.
    clock->advance(Seconds(119));
    EXPECT_EQ(drained("kora"), "answer ");
}

TEST_F(RingingTest, SigningOutEndsEverything)
{
    ASSERT_TRUE(core->windows->open_call("sam", "Sam", "voice"));
    ring("kora", "call-one");
    core->sign_out(SignOut::ByPerson);
    EXPECT_TRUE(is_quiet());
    EXPECT_FALSE(shell.window("call-sam"));
    EXPECT_EQ(drained("kora"), "");
}

TEST_F(CallsTest, EachActionGetsItsKeyOrTheReason)
{
    keys->of_other_programs = {"Ctrl+Alt+C"};
    core->calls->keys.set_overlay_key("F8");
    // Rows come back in the actions' fixed order, which also decides clashes: "mute" wins over
    // "deafen" although it is listed later. The second "mute" and the unknown "dance" are dropped,
    // and "overlay" keeps the F8 set above instead of F2. Modifiers are put in one order and case;
    // only "ptt" may be a bare letter.
    auto rows = core->calls->keys.set({{"deafen", "SHIFT+ctrl+m"},
                                       {"mute", " ctrl+shift+m "},
                                       {"mute", "F1"},
                                       {"share", "s"},
                                       {"camera", "Alt+Ctrl+C"},
                                       {"leave", "F8"},
                                       {"overlay", "F2"},
                                       {"dance", "F3"},
                                       {"ptt", "v"}});
    std::vector<std::string> lines;
    for (const auto& [action, key, error] : rows)
        lines.push_back(action + " " + key + " " + error.value_or("-"));
    EXPECT_THAT(lines,
                ElementsAre("mute Ctrl+Shift+M -",
                            "deafen Ctrl+Shift+M That key already does \"Mute or unmute\".",
                            "share s Add Ctrl, Alt or Shift: a key alone would stop working everywhere else.",
                            "camera Ctrl+Alt+C Another program already uses that key.", "leave F8 -",
                            "overlay F8 That key already does \"Leave the voice channel\".", "ptt V -"));
    EXPECT_EQ(core->calls->keys.overlay_key_error(), rows[5].error);
}

TEST_F(CallsTest, TheKeysWorkAfterAStartWithoutAPage)
{
    core->calls->keys.set({{"mute", "F8"}, {"ptt", "V"}});
    start();
    keys->press("F8");
    keys->hold("V", true);
    // Changing the key while it is held must send "ptt:up", or the person would go on talking with
    // no key to release. The set replaces all earlier ones, so "mute" loses F8 as well.
    core->calls->keys.set({{"ptt", "B"}});
    keys->hold("B", true);
    EXPECT_THAT(sent("keybind"), ElementsAre("\"mute\"", "\"ptt:down\"", "\"ptt:up\"", "\"ptt:down\""));
    EXPECT_FALSE(keys->press("F8"));
}

TEST_F(CallsTest, AllKeysRestWhileThePersonChoosesOne)
{
    core->calls->keys.set_overlay_key("F9");
    core->calls->keys.set({{"mute", "F8"}}, true);
    EXPECT_FALSE(keys->press("F8"));
    EXPECT_FALSE(keys->press("F9"));
    // Keys changed during the rest are taken over but stay silent until a set without the flag.
    core->calls->keys.set({{"leave", "F8"}}, true);
    EXPECT_FALSE(keys->press("F8"));
    core->calls->keys.set({{"leave", "F8"}});
    EXPECT_TRUE(keys->press("F8"));
    EXPECT_TRUE(keys->press("F9"));
    EXPECT_THAT(sent("keybind"), ElementsAre("\"leave\""));

    core->calls->keys.set({{"leave", "F8"}}, true);
    // The page that would end the rest goes with the main window, so its closing has to wake the
    // keys.
    core->windows->happened.emit({WindowEvent::Kind::Destroyed, "main"});
    EXPECT_TRUE(keys->press("F8"));
}

}
