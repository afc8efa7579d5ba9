/*
 * Takes a signal that claims to come from the account's phone, decides whether to obey it, acts
 * and sends back one word as the outcome. take() first drops what is not from this account or not
 * for this PC, without an answer. judge() then checks the setting, the keys, the signature, the
 * contents, the time and the nonce, in that order, and hands over to switch_link() or
 * play_or_stop(). The nonces are kept in a plain map without a lock, which is why requests must be
 * taken one at a time.
 */
#include "connection/phone_requests.h"

#include <algorithm>

#include <fmt/format.h>

#include "api/client.h"
#include "base/json_members.h"
#include "base/log_file.h"
#include "base/text.h"
#include "core/app_state.h"
#include "e2e/e2e.h"
#include "library/library.h"
#include "store/store.h"
#include "windows/toasts.h"

namespace pexlo {

namespace {

// In milliseconds. A nonce is kept for longer than its request could pass.
constexpr std::int64_t oldest = 120'000, most_ahead = 30'000, nonce_kept = 150'000;
// When this many are held, new requests are refused until old nonces run out. Dropping one early
// would let its request pass a second time.
constexpr std::size_t most_nonces = 1000;

constexpr std::pair<std::string_view, LinkWish::Action> link_actions[] = {
    {"linkon", LinkWish::Action::SwitchOn},
    {"linkoff", LinkWish::Action::SwitchOff},
    {"soundon", LinkWish::Action::SoundOn},
    {"soundoff", LinkWish::Action::SoundOff},
};

bool has_nonce_length(std::string_view text)
{
    return text.size() >= 16 && text.size() <= 64;
}

bool is_slug_text(std::string_view text)
{
    return !text.empty() && text.size() <= 200 &&
           text.find_first_not_of("abcdefghijklmnopqrstuvwxyz0123456789-") == text.npos;
}

// Unchecked: a refusal too goes back under the request's nonce.
std::optional<std::string> nonce_to_answer(const RemoteEnvelope& envelope)
{
    // The signed text is JSON whose member "p" is a string that holds the request, again as JSON,
    // so it is parsed twice. Unreadable text ends up as no nonce.
    auto request = text_member(read_json(envelope.signedText), "p").value_or("");
    auto nonce = text_member(read_json(request), "nonce");
    if (!nonce || !has_nonce_length(*nonce) || nonce->find_first_not_of("0123456789abcdef") != nonce->npos)
        return std::nullopt;
    return nonce;
}

// Gives a short word or the status, not the error's own text.
std::string for_log(const Error& error)
{
    if (error.kind() == Error::Kind::Offline)
        return "Offline";
    return error.kind() == Error::Kind::Unpaired || error.status() == 403
               ? "Unauthorized"
               : fmt::format("Rejected({})", error.status());
}

}

void PhoneRequests::take(const CallSignal& signal)
{
    log(fmt::format("request {} from {}", signal.callId, signal.from));
    auto profile = core_.app->profile.copy();
    if (!profile || !equal_ignoring_ascii_case(profile->username, signal.from))
        return log(fmt::format("  not this PC's member (signed in as {})",
                               profile ? "Some(\"" + profile->username + "\")" : "None"));
    auto envelope = from_json<RemoteEnvelope>(std::string_view(signal.payload.value_or("")));
    if (!envelope)
        return log("  could not read what Pexlo carried");
    // Silent here, because is_for_this_pc() has already logged the reason.
    if (!is_for_this_pc(*envelope))
        return;

    // Judged before the nonce is looked for: a request that cannot be answered still gets its
    // outcome logged.
    auto outcome = judge(*envelope);
    auto nonce = nonce_to_answer(*envelope);
    if (!nonce)
        return log(fmt::format("  {}, no id to answer with", outcome));
    auto sent = core_.api->send({.unauthorized = Unauthorized::IsRejected,
                                 .method = "POST",
                                 .path = "/app/remote/result",
                                 .body = {{"nonce", *nonce}, {"outcome", outcome}}});
    log(sent ? fmt::format("  {}, answered", outcome)
             : fmt::format("  {}, the answer did not go: {}", outcome, for_log(sent.error())));
}

bool PhoneRequests::is_for_this_pc(const RemoteEnvelope& envelope)
{
    auto setup = core_.api->fetch<json>({.unauthorized = Unauthorized::IsRejected, .path = "/app/setup"});
    auto you = setup ? text_member(*setup, "you") : std::nullopt;
    if (!setup)
        log("  could not ask Pexlo which PC this is: " + for_log(setup.error()));
    else if (!you)
        log("  Pexlo did not say which PC this is");
    else if (*you != envelope.device)
        log(fmt::format("  for another PC ({}, this is {})", envelope.device, *you));
    // An empty answer equals no device, so a PC that could not learn its own id treats the request
    // as not meant for it.
    return you == envelope.device;
}

std::string_view PhoneRequests::judge(const RemoteEnvelope& envelope)
{
    if (!core_.app->settings.copy().phoneRemote)
        return "off";
    auto identity = ensure_e2e_keys(core_);
    if (!identity)
        return "keys";
    auto text = verify_remote_request(**identity, envelope.signedText);
    // Newer keys elsewhere explain a signature that does not fit. The phone then hears "keys" and
    // the person here gets no warning.
    if (!text && gives_way_to_newer_keys(core_))
        return "keys";
    if (!text) {
        tell("A request to start or close a game on this PC was refused: it was not signed by your phone.");
        return "signature";
    }
    auto request = from_json<RemoteRequest>(std::string_view(*text));
    // The device inside the signed text must match the one on the envelope, which was compared
    // with this PC before. Without this, a request signed for another PC could be carried here in
    // a new envelope.
    if (!request || request->device != envelope.device || !is_slug_text(request->slug))
        return "signature";
    // The start is worked back from uptime. If requests are accepted since 40,000 ms ago and now
    // is 1,000,000, since is 960,000: a request made at 950,000 is refused, although it is only 50
    // seconds old.
    auto now = core_.clock->unix_millis();
    // By the present clock: many PCs' is hours ahead until the network has set it.
    auto since = now - (core_.clock->uptime() - began_.load()).count();
    if (request->at < now - oldest || request->at > now + most_ahead || request->at < since ||
        !has_nonce_length(request->nonce))
        return "clock";
    // Comes last of the checks because it records the nonce. A request refused earlier takes up no
    // place.
    if (!is_new(*request))
        return "replay";

    // Actions for Pexlo Link need the slug "link"; with another slug they are refused and do not
    // fall through to the games.
    for (auto [name, action] : link_actions)
        if (request->action == name)
            return request->slug == "link" ? switch_link(action) : "signature";
    return play_or_stop(*request);
}

bool PhoneRequests::is_new(const RemoteRequest& request)
{
    auto forgotten = core_.clock->unix_millis() - nonce_kept;
    // Counted from when the request was made, as its age is. One made at T passes until T +
    // 120,000 and its nonce stays until T + 150,000.
    std::erase_if(nonces_, [&](const auto& nonce) { return nonce.second < forgotten; });
    // emplace() reports false for a nonce that is already there, so looking and recording are one
    // step.
    return nonces_.size() < most_nonces && nonces_.emplace(request.nonce, request.at).second;
}

std::string_view PhoneRequests::switch_link(LinkWish::Action action)
{
    using enum LinkWish::Action;
    LinkWish wish{action};
    // The outcome is read as soon as emit() returns, so a listener has to have written it into the
    // wish by then.
    core_.connection->phone_wished.emit(wish);
    switch (wish.outcome) {
    case LinkWish::Outcome::NoHost:
        return "failed";
    case LinkWish::Outcome::NoEncoder:
        tell("Your phone asked to switch Pexlo Link on, but this PC has no picture encoder yet: "
             "open Pexlo Link here once.");
        return "failed";
    case LinkWish::Outcome::NotListening:
        tell("Your phone asked to switch Pexlo Link on, but it could not be started here.");
        return "failed";
    case LinkWish::Outcome::WasOff:
        tell("Your phone asked to switch Pexlo Link off, which was off.");
        return "idle";
    case LinkWish::Outcome::Done:
        break;
    }
    bool on = action == SwitchOn || action == SoundOn;
    if (action == SoundOn || action == SoundOff)
        tell(on ? "Your phone switched the sound of Pexlo Link on."
                : "Your phone switched the sound of Pexlo Link off.");
    else
        tell(on ? "Your phone switched Pexlo Link on on this PC."
                : "Your phone switched Pexlo Link off on this PC.");
    return on ? "started" : "closed";
}

std::string_view PhoneRequests::play_or_stop(const RemoteRequest& request)
{
    // A failed lookup counts as no game. The slug may stand for several copies, and the first
    // one's name is used in the messages.
    auto games = core_.store->games_by_slug(request.slug).value_or(std::vector<LocalGame>());
    if (games.empty() || games.front().name.empty())
        return "game";
    const auto& name = games.front().name;
    if (request.action == "play") {
        // Stops at the first copy that starts, so that one request does not launch the same game
        // twice.
        bool started = std::ranges::any_of(
            games, [&](const auto& game) { return launch_game(core_, game.key).has_value(); });
        tell(started ? "Your phone started " + name + " on this PC."
                     : "Your phone asked to start " + name + ", but it could not be started.");
        return started ? "started" : "failed";
    }
    if (request.action != "stop")
        return "signature";
    bool closed = false;
    // Unlike starting, this goes on after a success: every copy is asked to close, without force.
    for (const auto& game : games)
        closed |= stop_game(core_, game.key, /* force */ false).has_value();
    tell(closed ? "Your phone closed " + name + " on this PC."
                : "Your phone asked to close " + name + ", which is not running.");
    return closed ? "closed" : "idle";
}

void PhoneRequests::tell(std::string text)
{
    core_.toasts->show_message({.displayName = "Pexlo", .text = std::move(text)});
}

void PhoneRequests::log(std::string text)
{
    append_log_line(core_.data_folder / "remote.log", 256 * 1024, core_.clock->unix_seconds(), text);
}

}
