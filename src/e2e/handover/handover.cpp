/*
 * Moves the account's keys between two devices through a link at the service, which is read again
 * and again until its state settles. start() opens a link of this PC, and join_announced() joins
 * one that another device announced; both put it into current_ and leave it to watch().
 * take_keys_after_pairing() reads a link of its own beside them. A link's thread changes the flow
 * only while that link is still the current one, so what arrives late for a replaced link has no
 * effect on the page. Ringing a link's bell ends its reading without an error.
 */
#include "e2e/handover/handover.h"

#include "api/client.h"
#include "api/interruption.h"
#include "base/argument.h"
#include "base/log.h"
#include "base/time.h"
#include "e2e/formats/fields.h"
#include "e2e/formats/handoff.h"
#include "e2e/keys/own_keys.h"
#include "qr/qr_code.h"

namespace pexlo {

namespace {

constexpr Seconds longest_poll(15);
constexpr Milliseconds between_reads = Seconds(1); // of a service that fails, or does not hold requests
constexpr Milliseconds after_refusal = Seconds(60);

// The stages in which the link's end is still news to the user. watch() reports an error in these,
// and may_ask_user() holds back further questions.
bool waits(const LinkFlow& flow)
{
    return flow.stage == "showing" || flow.stage == "confirm";
}

void fail(LinkFlow& flow, const Error& error)
{
    flow.code.reset();
    // Both statuses mean that the link is gone. read_until() gives 410 itself when the time runs
    // out, so that ends as "expired" too.
    if (error.status() == 404 || error.status() == 410) {
        flow.stage = "expired";
        return;
    }
    flow.stage = "failed";
    flow.problem = error.kind() == Error::Kind::Said ? error.message() : "That did not work - try again.";
}

// Waits for the link's state to differ from `seen`. One without a secret is read with the session.
Result<LinkRead> read_link(ApiClient& api, const PhoneLink& link, Seconds wait, const std::string& seen)
{
    // The id becomes part of the path, so anything but a UUID is turned away before a request is
    // built.
    if (!is_uuid_text(link.id))
        return rejected(400);
    bool has_secret = !link.secret.empty();
    // The time-out is 15 seconds longer than the wait asked of the service, or the client would
    // give up on a request that is still being held: a wait of 15 gives a time-out of 30.
    Request request{.unauthorized = Unauthorized::IsRejected,
                    .path = "/link/" + link.id,
                    .query = {{"wait", std::to_string(wait.count())}, {"seen", seen}},
                    .time_out = wait + Seconds(15),
                    .with_token = !has_secret};
    if (has_secret)
        request.headers = {{"X-Pexlo-Link", std::string(link.secret.reveal())}};
    return api.fetch<LinkRead>(std::move(request));
}

// The other device waits, and is announced only once: a busy moment of the service must not leave it there.
template <class Ask>
auto ask_patiently(Clock& clock, Ask ask)
{
    constexpr int most = 5;
    auto answer = ask();
    // Only offline() is asked again; any other answer, good or bad, is returned at once. Five
    // attempts have four pauses of a second between them, and a pause that is cut short ends the
    // asking.
    for (int asked = 1; answer == offline() && asked < most && clock.wait(between_reads); ++asked)
        answer = ask();
    return answer;
}

}

// Filled in by whoever opens it, before any other thread reads it.
struct Handover::Link {
    // Asked with lasts() before keys are sealed or a question is shown, since the sign-in may have
    // ended while the service was answering.
    Stay stay;
    LinkRole role;
    PhoneLink at_service; // an announced one has no secret: the session stands for it
    bool shows_code = false;
    Milliseconds expires{}; // of the clock's uptime
    // Wakes the pause in read_until(), which then returns as if all had been heard. Rung after the
    // link has left current_, or once allow() takes over.
    Bell ended;

    Meeting meeting(Bytes other) const
    {
        // Starts with this device as the newcomer and swaps the two when it gives the keys, so
        // both devices describe the same meeting. With own key A and the other's B, a link that
        // wants keys has newcomer A and holder B; one that gives them has newcomer B and holder A.
        Meeting met{.link_id = uuid_bytes(at_service.id).value_or(""),
                    .newcomer = at_service.keys.public_key,
                    .holder = std::move(other)};
        if (role == LinkRole::GivesKeys)
            std::swap(met.newcomer, met.holder);
        // The secret belongs to the meeting only where a code carried it across. The other device
        // must have scanned it to arrive at the same meeting.
        if (shows_code)
            met.scanned = at_service.keys.secret.copy();
        return met;
    }

    // Gives the moment as the page counts down to it.
    std::string expire_in(Seconds life)
    {
        // The deadline is kept in uptime, and just the text for the page comes from the calendar
        // clock, so setting the PC's time does not move the deadline.
        expires = stay.core.clock->uptime() + life;
        return unix_to_rfc3339_utc(stay.core.clock->unix_seconds() + life.count());
    }
};

// Unless another flow has taken the link's place. `change` says whether it changed anything.
template <class Change>
bool Handover::change_flow(const Link& link, Change change)
{
    // telling_ is taken first and current_ inside it, here and in join(); taking them the other
    // way round somewhere could lock both threads up. current_ is free again before the window is
    // told.
    std::scoped_lock telling(telling_);
    auto changed = current_.with([&](Current& current) {
        return current.link.get() == &link && change(current) ? std::optional(current.flow) : std::nullopt;
    });
    if (changed)
        tell_main(events::link_changed, *changed);
    return changed.has_value();
}

// Hands each state of the link to `hear`, until that says true. rejected(410) once the time is over.
template <class Hear>
Result<> Handover::read_until(Link& link, Hear hear)
{
    // The state that the link has when reading begins, so that the first request already waits for
    // the next one. An announced link is read after this PC has joined it, its own link right
    // after it was made.
    std::string seen = link.at_service.secret.empty() ? "JOINED" : "OPEN";
    for (;;) {
        // Rounded up, so that 200 ms left still give a wait of one second; rounding down would end
        // the link early.
        auto left = std::chrono::ceil<Seconds>(link.expires - core_.clock->uptime());
        if (left <= Seconds(0))
            return rejected(410);
        auto read = read_link(*core_.api, link.at_service, std::min(left, longest_poll), seen);
        if (!read && !is_interruption(read.error()))
            return std::unexpected(read.error());
        if (read && read->state == "EXPIRED")
            return rejected(410);
        Result<bool> heard = read ? hear(*read) : false;
        if (!heard && heard != offline()) // Else it is read, and heard, once more.
            return std::unexpected(heard.error());
        if (heard == true)
            return {};
        // `seen` moves on only after the state was heard without an error. If `hear` was offline,
        // the old value is sent again and the service can give the same state once more. After a
        // move, as from "OPEN" to "JOINED", the next read follows at once; otherwise the pause
        // keeps a service that answers immediately from being asked in a tight loop.
        bool moved = read && heard && std::exchange(seen, read->state) != read->state;
        if (core_.clock->wait(moved ? Milliseconds(0) : between_reads, link.ended) != Clock::Woke::Time)
            return {};
    }
}

Result<LinkFlow> Handover::start(Way way)
{
    auto role = way == Way::ShowCodeToNewcomer ? LinkRole::GivesKeys : LinkRole::WantsKeys;
    auto link =
        std::make_shared<Link>(Link{.stay = Stay(core_), .role = role, .shows_code = way != Way::AskHolder});
    // The link is in place before the service is asked, so a cancel() or another start() during
    // open() shows afterwards as a different pointer.
    auto earlier = current_.with([&](Current& current) {
        current.flow = {};
        return std::exchange(current.link, link);
    });
    if (earlier)
        core_.clock->ring(earlier->ended);

    auto opened = open(*link, way);
    if (!opened) {
        end(link.get());
        return opened;
    }
    auto current = current_.lock();
    if (current->link != link) // It was cancelled meanwhile, or a later one counts.
        return LinkFlow();
    current->flow = *opened;
    // The task holds its own shared pointer, which keeps the link alive while it is watched, even
    // after current_ has let it go.
    core_.run([this, link] { watch(*link); });
    return opened;
}

Result<LinkFlow> Handover::open(Link& link, Way way)
{
    bool gives = way == Way::ShowCodeToNewcomer;
    if (gives)
        TRY(ensure_e2e_keys(core_));
    // Once the keys count as replaced, asking without a code is refused before a link is made.
    // take_keys() looks at the same status before it recommends that way.
    if (way == Way::AskHolder && e2e_status_snapshot(core_).replaced)
        return link_error(LinkError::NotScanned);
    auto keys = TRY(make_link_keys());
    auto made = TRY(core_.api->fetch<LinkMade>(
        {.unauthorized = Unauthorized::IsRejected,
         .method = "POST",
         .path = "/link",
         .body = {{"pub", base64_encode(keys.public_key)}, {"role", gives ? "HOLDER" : "NEWCOMER"}}}));
    // Checked before anything is kept: the id goes into later paths, and without a readable time
    // the link would have no deadline.
    auto expires_at = parse_rfc3339_secs(made.expiresAt);
    if (!is_uuid_text(made.id) || !expires_at)
        return link_error(LinkError::Unknown);

    LinkFlow flow{.kind = gives ? "phone" : "unlock", .stage = "showing"};
    flow.expiresAt = link.expire_in(life_of_code(*expires_at, core_.clock->unix_seconds()));
    if (link.shows_code)
        flow.qr =
            make_qr_code(Secret(TRY(link_code_text(core_.api->origin(), link.role, made.id, keys))).reveal());
    // Moved last, because the code above is still made from the id and the keys.
    link.at_service = {std::move(made.id), std::move(made.secret), std::move(keys)};
    return flow;
}

void Handover::watch(Link& link)
{
    auto watched = read_until(link, [&](const LinkRead& read) -> Result<bool> {
        // The lock lasts just for this condition. The two hear functions take current_ again by
        // themselves and would otherwise wait for their own thread.
        if (current_.lock()->link.get() != &link)
            return true;
        return link.role == LinkRole::WantsKeys ? hear_holder(link, read) : hear_newcomer(link, read);
    });
    if (!watched)
        change_flow(link, [&](Current& current) {
            // After "confirm", allow() decides how the flow ends, so an error of the reading must
            // not overwrite "sending" or "done".
            if (!waits(current.flow))
                return false;
            fail(current.flow, watched.error());
            return true;
        });
    // A device that asks anew ends its earlier link, and the news of the new one may have come first.
    if (current_.with(
            [](Current& current) { return current.announced_meanwhile && current.flow.stage == "expired"; }))
        poll_announced();
}

Result<bool> Handover::hear_holder(Link& link, const LinkRead& read)
{
    if (read.state == "DONE") {
        // The keys are adopted before the page hears "done". An error leaves through TRY:
        // read_until() reads again if it was offline(), and watch() shows any other.
        TRY(take_keys(link, read));
        change_flow(link, [](Current& current) {
            current.flow.stage = "done";
            current.flow.code.reset();
            return true;
        });
        return true;
    }
    if (auto holder = decode_key32(read.holderPub.value_or("")); holder && read.state == "JOINED") {
        auto digits = meeting_digits(link.meeting(*holder));
        change_flow(link, [&](Current& current) {
            current.flow.stage = "confirm";
            // Tells the page only when the digits differ from those it has, so a state of "JOINED"
            // that is read twice is announced once.
            return std::exchange(current.flow.code, digits) != digits;
        });
    }
    return false;
}

Result<bool> Handover::hear_newcomer(Link& link, const LinkRead& read)
{
    if (read.state == "DONE") // Where the user is still being asked, another holder has answered.
        return rejected(410);
    // The first device that joined stays the one that the user is asked about.
    if (read.state != "JOINED" || flow().stage != "showing")
        return false;
    // Absent fields become empty ones and go through the same check, so there is one refusal for a
    // missing key and for a wrong proof.
    auto joined = read.newcomer.value_or(LinkNewcomer());
    auto newcomer = decode_key32(joined.pub.value_or(""));
    if (!newcomer || !proves_scan(link.meeting(*newcomer), joined.proof.value_or("")))
        return link_error(LinkError::Proof);
    change_flow(link, [&](Current& current) {
        // Key, stage and device name change under one lock, so the key that allow() picks up
        // belongs to the device on the screen.
        current.newcomer = *newcomer;
        current.flow.stage = "confirm";
        current.flow.device = {joined.name, joined.platform};
        return true;
    });
    return false;
}

Result<> Handover::take_keys(const Link& link, const LinkRead& read)
{
    // Where a code was shown, this meeting holds its secret, and a handoff sealed by a holder that
    // did not scan it does not open even if the keys in it are right.
    auto meeting = link.meeting(decode_key32(read.holderPub.value_or("")).value_or(""));
    auto opened = open_handoff(meeting, link.at_service.keys.private_key, read.handoff.value_or(""));
    // Another PC of the account was asked as well, and can allow what it did not scan.
    if (!opened && link.shows_code && !e2e_status_snapshot(core_).replaced)
        return said("The device that allowed this PC did not scan its code. Scan a new one, or press "
                    "\"Ask my phone instead\" and allow it again.");
    return adopt_handed_keys(link.stay, TRY(std::move(opened)), /* scanned */ link.shows_code);
}

LinkFlow Handover::allow()
{
    auto link = current_.lock()->link;
    Bytes newcomer;
    auto begin_sending = [&](Current& current) {
        // Looking at the stage and leaving it happen under one lock, so of two quick clicks the
        // second finds "sending" and just gets the flow as it is.
        if (current.flow.kind != "phone" || current.flow.stage != "confirm")
            return false;
        current.flow.stage = "sending";
        newcomer = current.newcomer;
        return true;
    };
    if (!link || !change_flow(*link, begin_sending))
        return flow();

    // The watcher's pause ends here; from now on the outcome is set below.
    core_.clock->ring(link->ended);
    auto handed = hand_over(*link, std::move(newcomer));
    change_flow(*link, [&](Current& current) {
        if (handed)
            current.flow.stage = "done";
        else
            fail(current.flow, handed.error());
        return true;
    });
    // Goes by the result and not by the flow: the keys have gone out even if the flow was closed
    // meanwhile.
    if (handed)
        finish_recovery_offer_phone(link->stay);
    if (current_.lock()->announced_meanwhile)
        poll_announced();
    return flow();
}

Result<> Handover::hand_over(const Link& link, Bytes newcomer)
{
    auto identity = TRY(confirmed_e2e_keys(core_));
    // Comes after the keys are confirmed and before they are sealed, so a sign-out in between
    // sends nothing.
    if (!link.stay.lasts())
        return unpaired();
    auto handoff =
        TRY(seal_handoff(link.meeting(std::move(newcomer)), link.at_service.keys.private_key, *identity));
    // Sealed once, outside the repeated part, so each attempt sends the same handoff.
    TRY(ask_patiently(*core_.clock, [&] {
        return core_.api->fetch<LinkApproved>({.unauthorized = Unauthorized::IsRejected,
                                               .method = "POST",
                                               .path = "/link/" + link.at_service.id + "/approve",
                                               .body = {{"handoff", handoff}}});
    }));
    return {};
}

void Handover::cancel()
{
    // Closing a question counts as a refusal: it starts the minute of rest, and what was announced
    // meanwhile is not fetched. Closing anything else, such as this PC's own code, lets a waiting
    // device have its turn at once.
    bool asks_next = current_.with([&](Current& current) {
        bool refuses = current.flow.kind == "phone" && current.flow.stage == "confirm";
        if (refuses)
            current.refused_at = core_.clock->uptime();
        return !refuses && current.announced_meanwhile;
    });
    end();
    if (asks_next)
        poll_announced();
}

void Handover::forget()
{
    end();
    current_.lock()->refused_at.reset();
}

void Handover::end(const Link* only)
{
    // With `only`, a link that has been replaced leaves the newer one alone. The bell is rung
    // after current_ is released.
    auto ended = current_.with([&](Current& current) -> LinkPtr {
        if (only && current.link.get() != only)
            return nullptr;
        current.flow = {};
        return std::exchange(current.link, nullptr);
    });
    if (ended)
        core_.clock->ring(ended->ended);
}

// Somebody who knows the password must not be able to ask again and again until the user gives in.
bool Handover::may_ask_user(const Current& current) const
{
    // "idle" with a link in place means that the service is still being asked. A flow that is
    // done, failed or expired keeps its link but does not stand in the way.
    bool under_way = current.link &&
                     (current.flow.stage == "idle" || current.flow.stage == "sending" || waits(current.flow));
    return !under_way &&
           (!current.refused_at || core_.clock->uptime() - *current.refused_at >= after_refusal);
}

void Handover::poll_announced()
{
    // One that waits for the one under way sees whatever is announced until then.
    if (poll_waits_.exchange(true))
        return;
    core_.run([this] { join_announced(); });
}

void Handover::join_announced()
{
    std::unique_lock polling(polling_);
    // Cleared once this poll has its turn and before it asks the service. What was announced
    // earlier is in the list it is about to read; what comes later starts a poll of its own.
    poll_waits_ = false;
    auto link = std::make_shared<Link>(Link{.stay = Stay(core_), .role = LinkRole::GivesKeys});
    auto is_free = [&](Current& current) {
        // More than a test: the mark left here makes the end of the present flow poll again, and a
        // free moment clears it.
        current.announced_meanwhile = !may_ask_user(current);
        return !current.announced_meanwhile;
    };
    if (!loaded_e2e_identity(core_) || !current_.with(is_free))
        return;
    auto all = ask_patiently(*core_.clock, [&] {
                   return core_.api->fetch<std::vector<LinkAnnounced>>(
                       {.unauthorized = Unauthorized::IsRejected, .path = "/link/announced"});
               }).value_or(std::vector<LinkAnnounced>());
    // Comes first because the id goes into paths and the key is decoded below without another
    // check.
    std::erase_if(all,
                  [](const LinkAnnounced& one) { return !is_uuid_text(one.id) || !decode_key32(one.pub); });
    if (all.empty())
        return;
    // A device that asked twice waits at its later link.
    const auto& latest =
        *std::ranges::max_element(all, {}, [](const auto& one) { return parse_rfc3339_secs(one.expiresAt); });

    // Tested again, since start() may have put its own link in place while the service was asked.
    // Claiming also clears an old refusal and the mark of waiting announcements.
    bool claimed = current_.with([&](Current& current) {
        if (!may_ask_user(current))
            return false;
        current = {.link = link};
        return true;
    });
    // Held until the link is claimed, so the next poll finds it there, and let go before join()
    // and watch(), which can take minutes.
    polling.unlock();
    if (!claimed)
        return;
    if (join(*link, latest, *decode_key32(latest.pub)))
        return watch(*link);
    end(link.get());
    // The device that asked may have asked anew meanwhile.
    if (current_.lock()->announced_meanwhile)
        poll_announced();
}

Result<> Handover::join(Link& link, const LinkAnnounced& announced, Bytes newcomer)
{
    link.at_service = {.id = announced.id, .keys = TRY(make_link_keys())};
    TRY(ask_patiently(*core_.clock, [&] {
        return core_.api->send({.unauthorized = Unauthorized::IsRejected,
                                .method = "POST",
                                .path = "/link/" + announced.id + "/join",
                                .body = {{"pub", base64_encode(link.at_service.keys.public_key)}}});
    }));
    LinkFlow asked{.kind = "phone",
                   .stage = "confirm",
                   .expiresAt = link.expire_in(usual_life_of_code),
                   .device = LinkDevice{announced.name, announced.platform},
                   .code = meeting_digits(link.meeting(newcomer))};
    if (!link.stay.lasts())
        return unpaired();
    // Does by hand what change_flow() does, because a question goes out as link_asked. The key is
    // kept together with the flow, for allow() to seal to.
    std::scoped_lock telling(telling_);
    bool counts = current_.with([&](Current& current) {
        if (current.link.get() != &link)
            return false;
        current.flow = asked;
        current.newcomer = std::move(newcomer);
        return true;
    });
    if (!counts)
        return rejected(410);
    tell_main(events::link_asked, asked);
    return {};
}

void Handover::take_keys_after_pairing(const Stay& stay, PhoneLink offered)
{
    // Lives on the caller's stack and is not put into current_, so the page shows nothing of it.
    // The caller stays here until keys arrive, the stay ends or the time is over.
    Link link{
        .stay = stay, .role = LinkRole::WantsKeys, .at_service = std::move(offered), .shows_code = true};
    link.expire_in(usual_life_of_code);
    // A code that was typed in leaves the link open, and nothing ever comes through it.
    auto taken = read_until(link, [&](const LinkRead& read) -> Result<bool> {
        // Keys that were loaded some other way meanwhile end the reading as well.
        if (!stay.lasts() || loaded_e2e_identity(core_))
            return true;
        if (read.state != "DONE")
            return false;
        TRY(take_keys(link, read));
        return true;
    });
    if (!taken && taken.error().kind() == Error::Kind::Said)
        log_warning("The phone's keys were not taken: {}", taken.error().message());
}

void Handover::tell_main(const Event<LinkFlow>& event, const LinkFlow& flow)
{
    // Without a main window the event is dropped; flow() still gives the state to a page that
    // opens later.
    if (auto main = core_.shell.find("main"))
        main->emit(event, flow);
}

}
