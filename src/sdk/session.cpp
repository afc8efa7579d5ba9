/*
 * Serves one game's requests in turn, as protobuf messages in frames. The first must be CONNECT,
 * which fixes who the game is, obtains the player's consent and settles the scopes; later requests
 * are checked against what was granted. A request that fails later gets an error as its reply and
 * the session goes on, while a failed connect or an undecodable request ends it. The serving
 * thread owns the session's state; end touches only the stop source and the connection.
 */
#include "sdk/session.h"

#include <cmath>

#include <pexlo.pb.h>

#include "base/characters.h"
#include "base/text.h"
#include "clips/clips.h"
#include "connection/account.h"
#include "library/library.h"
#include "platform/language.h"
#include "sdk/frames.h"

namespace pexlo {

namespace {

constexpr int most_params = 16;

template <class Message>
Result<Message> decode(const std::string& payload)
{
    Message message;
    if (message.ParseFromString(payload))
        return message;
    // Keeps what follows the last dot: "pexlo.sdk.ConnectRequest" gives "not a ConnectRequest".
    // Without a dot, npos + 1 is 0 and the whole name stays.
    std::string name(message.GetTypeName());
    return word("not a " + name.substr(name.rfind('.') + 1));
}

// What friends are told is short, whatever the game sends.
std::string one_line(std::string_view text)
{
    // A line break or other control character becomes a space, and characters that turn the
    // writing direction are dropped. next_char moves the position on, so the loop has no step of
    // its own.
    std::string line;
    for (std::size_t position = 0; position < text.size();)
        if (auto character = next_char(text, position); !turns_direction(character))
            append_char(line, is_control(character) ? ' ' : character);
    return std::string(first_chars(trim(line), 128));
}

json json_of(const sdk::Value& value)
{
    if (value.has_text())
        return one_line(value.text());
    if (value.has_truth())
        return value.truth();
    // JSON has no way to write infinity or NaN, so these become null, as does a value with nothing
    // set.
    if (!value.has_number() || !std::isfinite(value.number()))
        return nullptr;
    // Wave 3, not wave 3.0.
    bool whole = std::abs(value.number()) < 0x1p53 && value.number() == std::trunc(value.number());
    // 3.0 is sent as 3 and 2.5 as it is. Below 2^53 the cast to an integer loses nothing.
    return whole ? json(static_cast<std::int64_t>(value.number())) : json(value.number());
}

// How long ago a reading of the monotonic clock was taken.
Milliseconds age_of(std::uint64_t nanoseconds)
{
    auto now = std::chrono::nanoseconds(std::chrono::steady_clock::now().time_since_epoch());
    // Zero or a reading from the future counts as just now. Comparing unsigned first also keeps
    // out values too large for the signed duration below.
    if (nanoseconds == 0 || nanoseconds > static_cast<std::uint64_t>(now.count()))
        return {};
    // A reading 1,500,600,000 ns old gives 1501 ms, and one 20 minutes old counts as 10 minutes.
    auto age = std::chrono::round<Milliseconds>(now - std::chrono::nanoseconds(nanoseconds));
    return std::min<Milliseconds>(age, Minutes(10));
}

std::string in_players_language(const google::protobuf::Map<std::string, std::string>& texts)
{
    // Czech and Slovak desktops get the Czech text, others the English one. If neither is there,
    // whichever text the map yields first is taken, and protobuf promises no order for that.
    auto spoken = desktop_language();
    for (std::string language : {spoken == "cs" || spoken == "sk" ? "cs" : "en", "en"})
        if (texts.contains(language))
            return texts.at(language);
    return texts.empty() ? "" : texts.begin()->second;
}

}

GameSession::GameSession(Core& core, ConsentQuestions& questions, PresenceLine& line,
                         std::unique_ptr<LocalConnection> connection)
    : core_(core), questions_(questions), line_(line), connection_(std::move(connection))
{}

void GameSession::serve()
{
    Frames frames(*connection_);
    bool connected = false;
    while (auto frame = frames.read()) {
        auto request = decode<sdk::Request>(*frame);
        // What a game sent before a sign-out can still be read after it.
        if (!request || ended_.stop_requested() || (!connected && request->method() != sdk::CONNECT))
            break;
        // A refused connect leaves connected false, so its error is still written below before the
        // loop ends.
        auto payload = connected ? carry_out(*request) : connect(request->payload());
        connected = connected || payload;

        sdk::Reply reply;
        reply.set_id(request->id());
        if (payload)
            reply.set_payload(*std::move(payload));
        else
            reply.set_error(payload.error().text());
        if (!frames.write(reply.SerializeAsString()) || !connected)
            break;
    }
    // The presence line keeps a bare pointer to the connection, so it must let go before the
    // session is destroyed. The longer recording is given back here too, however the loop ended.
    line_.clear(*connection_);
    longer_recording_ = {};
}

void GameSession::end()
{
    // The stop comes before the close, so that a request already read is not carried out if serve
    // checks it after this.
    ended_.request_stop();
    connection_->close();
}

Result<std::string> GameSession::connect(const std::string& payload)
{
    auto request = TRY(decode<sdk::ConnectRequest>(payload));
    if (!is_shop_app_id(request.app()))
        return rejected(400);
    // Must be filled before consent is sought, since those requests take the app, the environment
    // and the stop token from it.
    game_ = {request.app(), request.environment(), ended_.get_token()};
    auto consent = TRY(obtain_consent());

    sdk::ConnectReply reply;
    // Without a grant the connect still succeeds, but its reply holds no player and no scopes, and
    // later requests that need either are refused one by one.
    if (consent.granted) {
        granted_ = true;
        reply.set_player_id(consent.playerId.value_or(""));
        // A scope needs both sides: a game that asks for presence and moments, where presence and
        // achievements are granted, gets presence alone.
        for (auto scope : {"presence", "moments", "achievements"})
            if (holds(request.scopes(), scope) && holds(*consent.granted, scope))
                reply.add_scopes(scopes_.emplace_back(scope));
    }
    if (holds(scopes_, "moments"))
        longer_recording_ = core_.clips->recorder.keep_a_minute();
    return reply.SerializeAsString();
}

Result<SdkConsent> GameSession::obtain_consent()
{
    (void)core_.connection->account->await_signed_in(); // a game may be quicker than Pexlo's own start
    auto consent = TRY(fetch_consent(*core_.api, game_));
    // The app id stands in for a missing title, both in the question and later as the name beside
    // the presence line.
    title_ = consent.gameTitle && !consent.gameTitle->empty() ? *consent.gameTitle : game_.app;
    // An earlier grant skips the question. Otherwise this blocks until the player answers or the
    // game leaves, and a refusal hands back the consent as fetched, without a grant.
    if (consent.granted ||
        !questions_.ask({game_.app, game_.environment, title_, consent.coverUrl, consent.modules},
                        *connection_))
        return consent;
    // A yes covers every module that the service listed, and the service's new answer is what
    // connect goes by.
    return give_consent(*core_.api, game_, consent.modules);
}

Result<std::string> GameSession::carry_out(const sdk::Request& request)
{
    switch (request.method()) {
    case sdk::CONNECT:
        return word("already connected");
    case sdk::SET_PRESENCE:
        TRY(require("presence"));
        return set_presence(request.payload());
    case sdk::CLEAR_PRESENCE:
        TRY(require("presence"));
        line_.clear(*connection_);
        return "";
    case sdk::UNLOCK_ACHIEVEMENT:
        TRY(require("achievements"));
        return unlock_achievement(request.payload());
    case sdk::GET_TICKET:
        return get_ticket();
    case sdk::MARK_MOMENT:
        TRY(require("moments"));
        return mark_moment(request.payload());
    default:
        return word("unknown method");
    }
}

Result<> GameSession::require(const std::string& scope) const
{
    if (!holds(scopes_, scope))
        return word("the player has not allowed " + scope);
    return {};
}

Result<std::string> GameSession::set_presence(const std::string& payload)
{
    auto request = TRY(decode<sdk::SetPresenceRequest>(payload));
    // Too many params refuse the whole call, so the line set before stays as it was.
    if (request.params_size() > most_params)
        return word("too many params");
    SdkPresence presence{.app = game_.app,
                         .environment = game_.environment,
                         .name = title_,
                         .line = one_line(request.line()),
                         .params = json::object()};
    // Keys are cleaned like the line, so two that differ only in what is cleaned away end up as
    // one entry.
    for (const auto& param : request.params())
        presence.params[one_line(param.first)] = json_of(param.second);
    line_.set(*connection_, std::move(presence));
    return "";
}

Result<std::string> GameSession::unlock_achievement(const std::string& payload)
{
    auto request = TRY(decode<sdk::UnlockAchievementRequest>(payload));
    auto achievement = TRY(report_achievement(*core_.api, game_, request.achievement()));
    sdk::UnlockAchievementReply reply;
    reply.set_unlocked(achievement.unlocked);
    reply.set_first_time(achievement.firstTime);
    return reply.SerializeAsString();
}

Result<std::string> GameSession::get_ticket()
{
    // Tickets have no scope of their own; the grant as a whole decides.
    if (!granted_)
        return word("the player has not allowed this game");
    auto issued = TRY(fetch_ticket(*core_.api, game_));
    sdk::TicketReply reply;
    reply.set_ticket(std::string(issued.ticket.reveal()));
    reply.set_expires_at(issued.expiresAt);
    return reply.SerializeAsString();
}

Result<std::string> GameSession::mark_moment(const std::string& payload)
{
    auto request = TRY(decode<sdk::MarkMomentRequest>(payload));
    sdk::MarkMomentReply reply;
    // The game's monotonic reading becomes wall time by its age: 2000 ms old at 1,000,000 gives
    // 998,000. A moment that is not accepted is still a successful reply.
    reply.set_accepted(
        core_.clips->moments.mark({.key = request.moment_key(),
                                   .game = request.game_name(),
                                   .title = in_players_language(request.title()),
                                   .at = core_.clock->unix_millis() - age_of(request.qpc()).count(),
                                   .importance = request.importance(),
                                   .before = Milliseconds(request.before_ms()),
                                   .after = Milliseconds(request.after_ms())}));
    return reply.SerializeAsString();
}

}
