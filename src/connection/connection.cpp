/*
 * Builds the parts of the connection, starts them and offers the pages four commands.
 * make_connection has to run before begin_connection and before a command, because they reach the
 * parts through core.connection. The commands are thin: they pass a call on to the part that does
 * the work, except unpair, which puts several parts in order around one request.
 */
#include "connection/connection.h"

#include "api/client.h"
#include "connection/account.h"
#include "connection/community_line.h"
#include "connection/discord.h"
#include "connection/friends.h"
#include "connection/library_sync.h"
#include "connection/message_line.h"
#include "connection/pairing.h"
#include "connection/people.h"
#include "connection/presence.h"
#include "connection/session_reports.h"
#include "connection/upkeep.h"
#include "windows/toasts.h"

namespace pexlo {

namespace {

Result<PairingCode> pairing_open(Core& core)
{
    return core.connection->pairing->open();
}

void pairing_cancel(Core& core)
{
    core.connection->pairing->cancel();
}

Result<> unpair(Core& core)
{
    // The order matters: listeners and the last play sessions need the session that the request to
    // /unpair ends.
    core.connection->signing_out.emit();
    core.connection->sessions->send_last();
    auto told = core.api->send(
        {.unauthorized = Unauthorized::SignsOut, .method = "POST", .path = "/unpair", .ends_session = true});
    if (!told && told.error().kind() != Error::Kind::Unpaired) // Else the service has ended it before.
        return told;
    // Reached after a success and after Unpaired. In both cases the service has let go of this PC,
    // so what is left is to sign out here.
    core.sign_out(SignOut::ByPerson);
    return {};
}

Result<FriendsActivity> friends_activity(Core& core)
{
    return core.connection->friends->activity();
}

}

Connection::Connection(Core& core)
    : account(std::make_shared<Account>(core))
    , pairing(std::make_shared<Pairing>(core))
    , presence(std::make_shared<PresenceReports>(core))
    , library(std::make_shared<LibrarySync>(core))
    , sessions(std::make_shared<SessionReports>(core))
    , people(std::make_shared<People>(core))
    , friends(std::make_shared<Friends>(core))
    , messages(std::make_shared<MessageLine>(core))
    , communities(std::make_shared<CommunityLine>(core))
    , discord(std::make_shared<Discord>(core))
{
    // The chat that was open belonged to the account that has just left.
    core.signed_out.listen([this] { embedded_chat.set(std::nullopt); });
}

void make_connection(Core& core)
{
    // The parts are made while core.connection is still unset, so their constructors can keep core
    // but cannot reach one another through it.
    core.connection = std::make_shared<Connection>(core);
    // The toasts are looked up when a friend begins to play, not here.
    core.connection->friend_began_playing.listen(
        [&core](const FriendPlaying& playing) { core.toasts->show_friend_playing(playing); });
    core.connection->account->load();
}

void begin_connection(Core& core)
{
    // The keyring was read while the window was made. Its page is to find the account there.
    core.connection->account->await_briefly();
    core.connection->presence->begin();
    core.connection->sessions->begin();
    core.connection->friends->begin();
    core.connection->messages->begin();
    core.connection->communities->begin();
    core.connection->discord->begin(discord_application());
    begin_upkeep(core);
}

void add_connection_commands(Commands& commands)
{
    commands.add("pairing_open", pairing_open);
    commands.add("pairing_cancel", pairing_cancel);
    commands.add("unpair", unpair);
    commands.add("friends_activity", friends_activity);
}

}
