/*
 * Functions that pages reach by the names given in add_call_commands. Where a command validates
 * its arguments, it does so before the values reach core.calls or the service, and TRY hands the
 * first error straight back to the caller. A signal takes the longest path: its fields are
 * checked, its payload is signed where both sides have keys, and core.calls sends it on. What is
 * known of a running call is kept in core.calls; nothing is stored here between two commands.
 */
#include <algorithm>

#include "base/argument.h"
#include "calls/calls.h"
#include "calls/requests.h"
#include "connection/connection.h"
#include "connection/people.h"
#include "e2e/e2e.h"
#include "windows/windows.h"

namespace pexlo {

namespace {

// Seven bytes are refused whatever they hold; from eight on, is_reference_text decides.
Result<> validate_call_id(std::string_view text)
{
    if (text.size() < 8 || !is_reference_text(text))
        return rejected(400);
    return {};
}

// The whole text must equal one of the choices, case included: "Voice" does not pass for "voice".
Result<> validate_choice(std::string_view text, std::initializer_list<std::string_view> choices)
{
    if (std::ranges::find(choices, text) == choices.end())
        return rejected(400);
    return {};
}

// Without keys on either side it goes as it is; the receiver decides whether that will do.
std::string signed_if_possible(Core& core, const std::string& to, std::string_view call_id,
                               std::string_view kind, std::string payload)
{
    // The peer's keys are asked for only when this side has confirmed keys of its own, since
    // signing needs both.
    auto identity = confirmed_e2e_keys(core);
    auto theirs = identity ? fetch_peer_keys(core, to) : std::nullopt;
    return theirs ? sign_call_signal(**identity, *theirs, call_id, kind, payload) : payload;
}

Result<> call_open(Core& core, std::string username, std::string mode)
{
    TRY(validate_username(username));
    TRY(validate_choice(mode, {"voice", "share"}));
    return core.calls->open(username, mode);
}

Result<> call_answer(Core& core, std::string call_id, bool accept)
{
    TRY(validate_call_id(call_id));
    return core.calls->answer(call_id, accept);
}

Result<> call_signal(Core& core, std::string to, std::string call_id, std::string kind,
                     std::optional<std::string> payload)
{
    constexpr std::size_t largest_payload = 24'000;
    TRY(validate_username(to));
    TRY(validate_call_id(call_id));
    TRY(validate_choice(kind, {"invite", "accept", "decline", "cancel", "hangup", "offer", "answer",
                               "candidate", "busy", "state"}));
    // The limit counts the bytes that the page gave, before any signing: 24'000 pass, 24'001 do
    // not.
    if (payload && payload->size() > largest_payload)
        return rejected(400);
    // A signal without a payload stays without one, and a kind that is not sealed goes out as the
    // page wrote it.
    if (payload && is_sealed_signal_kind(kind))
        payload = signed_if_possible(core, to, call_id, kind, *std::move(payload));
    return core.calls->say(to, call_id, kind, payload);
}

Result<ChatMessage> call_record(Core& core, std::string to, std::string outcome, std::uint64_t seconds,
                                std::string reference)
{
    TRY(validate_username(to));
    TRY(validate_choice(outcome, {"declined", "missed", "ended"}));
    // At most one day: 86'400 passes, 86'401 is refused. The bound also keeps the conversion to a
    // signed number below from changing the value.
    if (seconds > 86'400 || !is_reference_text(reference))
        return rejected(400);
    return record_call(*core.api, to, outcome, static_cast<std::int64_t>(seconds), reference,
                       Unauthorized::SignsOut);
}

Result<json> call_ice(Core& core)
{
    return core.api->fetch<json>({.unauthorized = Unauthorized::SignsOut, .path = "/app/calls/ice"});
}

Result<CallDrain> call_drain(Core& core, std::string username)
{
    TRY(validate_username(username));
    return core.calls->drain(username);
}

Result<> call_set_active(Core& core, std::string username, std::optional<std::string> call_id)
{
    TRY(validate_username(username));
    // No call id is a valid argument and is handed on as such; only one that is given has to pass
    // the check.
    if (call_id)
        TRY(validate_call_id(*call_id));
    core.calls->set_active(username, call_id);
    return {};
}

// While there is nobody to talk to, the optional is empty and equals no name, not even an empty
// one.
bool call_is_active(Core& core, std::string username)
{
    return core.calls->talking_to() == username;
}

Result<ChatPerson> call_person(Core& core, std::string username)
{
    TRY(validate_username(username));
    return core.connection->people->resolve(username);
}

std::optional<CallToast> call_toast_payload(Core& core)
{
    return core.calls->ringing();
}

Result<> call_tone(Core& core, const WindowPtr& window, std::string name)
{
    // "none" gives no tone but passes the check, and so ends in stop_playing below. Any other
    // unknown name is rejected before it can touch the sound.
    auto tone = tone_from_name(name);
    if (!tone && name != "none")
        return rejected(400);
    // Another call has taken the place of this window's, whose page has yet to hear of it.
    if (auto other = core.calls->talking_to(); other && call_window_label(*other) != window->label())
        return {};
    // This comes after the window check, so a page whose call has been replaced cannot mark the
    // new call as connected.
    if (tone == Tone::Connected)
        core.calls->note_connected();
    if (tone)
        play_tone(*core.system.sound, *tone);
    else
        core.system.sound->stop_playing();
    return {};
}

// A page that leaves out resting is taken not to be asking for a key, which ends a rest that is
// still on.
std::vector<BoundKey> keybinds_set(Core& core, std::vector<KeyBinding> bindings, std::optional<bool> resting)
{
    return core.calls->keys.set(std::move(bindings), resting.value_or(false));
}

}

void add_call_commands(Commands& commands)
{
    commands.add("call_open", call_open);
    commands.add("call_answer", call_answer);
    commands.add("call_signal", call_signal);
    commands.add("call_record", call_record);
    commands.add("call_ice", call_ice);
    commands.add("call_drain", call_drain);
    commands.add("call_set_active", call_set_active);
    commands.add("call_is_active", call_is_active);
    commands.add("call_person", call_person);
    commands.add("call_toast_payload", call_toast_payload);
    commands.add("call_tone", call_tone);
    commands.add("keybinds_set", keybinds_set);
}

}
