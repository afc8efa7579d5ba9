/*
 * Seals and sends direct messages, and opens those that the service gives back. Sending queues up
 * per recipient with a Turn, gathers the keys and the files' entries, seals the payload, posts it
 * when the turn comes and opens the answer like any other message. All opening ends in
 * open_new_messages, which gets the signers' keys for the whole batch; then open_sealed opens each
 * sealed row and show_opened rewrites it. Rows need `with` set by then, since the signer's keys
 * are looked up by it.
 */
#include <algorithm>

#include "api/client.h"
#include "base/text.h"
#include "e2e/attachments.h"
#include "e2e/keys/own_keys.h"
#include "e2e/keys/peers.h"

namespace pexlo {

namespace {

// For the whole payload in JSON: reference, game and files' entries count as well as the text.
constexpr std::size_t longest_payload = 8192;
constexpr Milliseconds longest_wait = Seconds(45); // with its request 65 s: then it counts as not sent

// Own and unsealed messages add nobody; somebody with three sealed messages is listed three times.
std::vector<std::string> collect_sealed_direct_senders(const std::vector<ChatMessage>& messages)
{
    std::vector<std::string> senders;
    for (const auto& message : messages)
        if (!message.mine && is_direct_text(message.body))
            senders.push_back(message.with);
    return senders;
}

// To whom the user wrote is signed too: the service cannot put it into another chat.
bool belongs_elsewhere(Core& core, const ChatMessage& message)
{
    // True only on proof: a received message, a partner without a stored id or a text whose
    // parties cannot be read is left to the opening itself.
    auto partner = message.mine ? load_peer_user_id(*core.store, message.with) : std::nullopt;
    auto parties = partner ? direct_text_parties(message.body) : std::nullopt;
    return parties && parties->recipient != *partner;
}

Opened<MessagePayload> open_sealed(const Stay& stay, const Identity& identity, Signers& signers,
                                   const ChatMessage& message)
{
    if (belongs_elsewhere(stay.core, message))
        return std::unexpected(OpenFailure::Unopenable);
    // Calls signers.of each time, so that the second try sees the renewed keys.
    auto open = [&] {
        return open_direct_text(identity.get(), message.mine, signers.of(message.with), message.body);
    };
    auto payload = open();
    // renewed may ask the service, so it stands last and is reached only for received messages
    // that are Unopenable.
    if (payload == std::unexpected(OpenFailure::Unopenable) && !message.mine && signers.renewed(message.with))
        payload = open();
    if (payload == std::unexpected(OpenFailure::ForOtherKeys) && gives_way_to_newer_keys(stay.core))
        return std::unexpected(OpenFailure::NoKeys);
    return payload;
}

// Of a sealed message nothing is shown that only the service says.
void show_opened(const Stay& stay, std::vector<WantedGame>& games, ChatMessage& message,
                 Opened<MessagePayload> payload)
{
    // All this is cleared before payload is looked at, so a locked message keeps none of it
    // either. The list is still needed below for ids and expiry.
    auto listed = std::exchange(message.files, {});
    message.kind = "TEXT";
    message.body.clear();
    message.game.reset();
    message.locked.reset();
    message.reference.reset();
    if (!payload) {
        message.locked = spelling(payload.error());
        return;
    }

    message.body = std::move(payload->t);
    if (message.mine)
        message.reference = std::move(payload->r);
    std::vector<std::string> ids;
    std::ranges::transform(listed, std::back_inserter(ids), &ChatFile::id);
    message.files = receive_files(stay, std::move(payload->f), ids);
    // Expiry comes from the service's list. find has to hit, so receive_files may give back only
    // files whose ids are in that list.
    for (auto& file : message.files)
        file.expired = std::ranges::find(listed, file.id, &ChatFile::id)->expired;
    if (payload->g) {
        message.kind = "GAME";
        games.push_back({*std::move(payload->g), message.game});
    }
}

// Messages to one person leave in the order in which they were written. Where one finds no line, those that
// have waited behind it do not go either: each would take as long. But when a connection breaks, all that is
// on it ends at once, and whatever the service has answered since shows that there is a line again.
class Turn {
public:
    // Leaves its own future under the recipient's name and takes the one that stood there, in one
    // step under the lock, so each turn waits for the one just before it. The first finds an
    // invalid future and waits for nobody.
    Turn(Core& core, const std::string& to)
        : core_(core)
        , began_(core.clock->uptime())
        , answered_at_(core.api->answered_at())
        , before_(std::exchange(core.e2e->held.lock()->sending[to], ended_.get_future().share()))
    {}
    // Keeps the promise even when a TRY leaves seal_and_send_message early. Once end() has run,
    // this changes nothing.
    ~Turn()
    {
        if (comes()) // also one that was turned away here: who waits behind it does not pass those before it
            end(true);
    }
    Turn(const Turn&) = delete;

    bool comes()
    {
        auto now = [this] { return core_.clock->uptime(); };
        auto since = now();
        // get() waits for the turn before. If that one failed long ago, get() returns at once,
        // less than a second passes and this one tries for itself. If this one waited 20 s for it
        // to fail and answered_at() has not moved, it gives up too and passes false on.
        bool finds_line = !before_.valid() || before_.get() || now() - since < Seconds(1) ||
                          core_.api->answered_at() != answered_at_;
        bool goes = finds_line && now() - began_ < longest_wait;
        if (!goes)
            end(false);
        return goes;
    }
    void end(bool found_line)
    {
        // A second set_value on a promise throws, so the first answer stands.
        if (!std::exchange(is_over_, true))
            ended_.set_value(found_line);
    }

private:
    Core& core_;
    const Milliseconds began_;
    const std::int64_t answered_at_;
    // Has to be declared ahead of before_: members are built in this order, and the initialiser of
    // before_ takes the future from here.
    std::promise<bool> ended_;
    const std::shared_future<bool> before_;
    bool is_over_ = false;
};

// Gives the message as the service keeps it.
Result<ChatMessage> send(Core& core, const MessageToSeal& message, const std::string& sealed)
{
    // The reference goes here in the open and also inside the sealed payload, from which
    // show_opened restores it on own messages.
    json body = {{"body", sealed}, {"ref", message.reference}, {"to", message.to}};
    if (!message.files.empty())
        body["files"] = message.files;
    if (message.reply_to)
        body["replyTo"] = *message.reply_to;
    return core.api->fetch<ChatMessage>(
        {.unauthorized = Unauthorized::SignsOut, .method = "POST", .path = "/app/messages", .body = body});
}

}

Result<ChatMessage> seal_and_send_message(Core& core, const MessageToSeal& message)
{
    Stay stay(core);
    // Taken before the lookups below, which may wait: what counts is the order of the calls, not
    // how soon the keys arrive.
    Turn turn(core, message.to);
    auto identity = TRY(confirmed_e2e_keys(core));
    auto peer = TRY(require_friend_keys(core, message.to));
    auto files = TRY(attached_files(core, message.files));
    Secret payload(to_json(
        MessagePayload{.t = message.text, .g = message.game, .f = std::move(files), .r = message.reference}));
    if (payload.size() > longest_payload)
        return said("That message is too long to send.");
    auto accepted = decode_key_pair(peer);
    if (!accepted)
        return rejected(400);
    auto envelope = TRY(seal_direct_message(*identity, peer.user_id, accepted->enc, payload.reveal()));
    if (!turn.comes())
        return offline();
    // Asked only after the wait for the turn, which may have been long.
    if (!stay.lasts())
        return unpaired();
    auto sent = send(core, message, encode_direct_text(envelope));
    // A refusal by the service shows a line too; only Offline does not. The turn ends before the
    // answer is opened, so those behind need not wait for that.
    turn.end(sent || sent.error().kind() != Error::Kind::Offline);
    return open_one_message(core, message.to, TRY(std::move(sent)));
}

std::vector<ChatMessage> open_messages(Core& core, const std::string& username,
                                       std::vector<ChatMessage> messages)
{
    for (auto& message : messages)
        message.with = username;
    return open_new_messages(core, std::move(messages));
}

ChatMessage open_one_message(Core& core, const std::string& username, ChatMessage message)
{
    return std::move(open_messages(core, username, {std::move(message)}).front());
}

std::vector<ChatSummary> open_chats(Core& core, std::vector<ChatSummary> chats)
{
    std::vector<ChatMessage> last;
    for (auto& chat : chats) {
        last.push_back(std::move(chat.last));
        last.back().with = chat.with.username;
    }
    last = open_new_messages(core, std::move(last));
    // Relies on open_new_messages keeping number and order: the message of chats[i] comes back as
    // last[i].
    for (std::size_t i = 0; i < last.size(); ++i)
        chats[i].last = std::move(last[i]);
    return chats;
}

std::vector<ChatMessage> open_new_messages(Core& core, std::vector<ChatMessage> messages)
{
    for (auto& message : messages)
        message.plain = message.kind != "CALL" && !is_direct_text(message.body);
    if (std::ranges::none_of(messages, is_direct_text, &ChatMessage::body))
        return messages;

    Stay stay(core);
    // Having no keys does not stop this: sealed rows still go through show_opened, which strips
    // what the service wrote beside them.
    auto identity = ensure_e2e_keys(core).value_or(nullptr);
    // A request that failed must not shut a conversation.
    Signers signers(core, collect_sealed_direct_senders(messages), Signers::Unanswered::AllKnown);
    std::vector<WantedGame> games;
    for (auto& message : messages)
        if (is_direct_text(message.body))
            show_opened(stay, games, message, open_sealed(stay, identity, signers, message));
    fetch_game_cards(stay, games);
    return messages;
}

}
