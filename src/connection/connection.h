// The account on this PC, and what passes between the program and the service in the background: presence,
// the library, play sessions, what friends play, messages and calls that come in, the phone's requests.
#pragma once

#include <atomic>
#include <memory>
#include <optional>
#include <string>

#include "core/commands.h"
#include "records/chat.h"

namespace pexlo {

struct FriendPlaying; // records/people.h
struct FriendsActivity;

// Parts of the connection, each with a header of its own.
class Account;
class CommunityLine;
class Discord;
class Friends;
class LibrarySync;
class MessageLine;
class Pairing;
class People;
class PresenceReports;
class SessionReports;

// What a game tells about itself through the game SDK.
struct SdkPresence {
    std::string app, environment, name;
    std::string line; // "Level 3, two players"
    json params;
    bool same_game = false;   // as the one that Pexlo sees being played
    std::string library_game; // its key there, if it has one
    std::string startedAt;    // filled in by the connection
};

// What the phone asks of Pexlo Link, checked already. Whoever hosts the link does it and says how it went.
struct LinkWish {
    enum class Action { SwitchOn, SwitchOff, SoundOn, SoundOff };
    enum class Outcome { NoHost, Done, NoEncoder, NotListening, WasOff };

    const Action action;
    Outcome outcome = Outcome::NoHost;
};

class Connection {
public:
    explicit Connection(Core& core);

    Signal<const FriendPlaying&> friend_began_playing;
    Signal<const FriendsActivity&> friends_seen; // after each look in the background

    // From the message line, one after the other; the line waits for their listeners, who may send a request.
    // A call signal's sender, call and kind are well-formed, and an offer or answer is verified and opened.
    Signal<const CallSignal&> call_signal_came;
    Signal<LinkWish&> phone_wished;

    // The person unlinks this PC: the last moment for a request, which is waited for. Without the service the
    // account stays after all.
    Signal<> signing_out;

    // The chat that the main window shows: its messages get no note while the window is in front.
    Guarded<std::optional<std::string>> embedded_chat;
    // Set by the clip recorder while it runs: Discord then says "Clipping".
    std::atomic<bool> recorder_running = false;

    const std::shared_ptr<Account> account;
    const std::shared_ptr<Pairing> pairing;
    const std::shared_ptr<PresenceReports> presence;
    const std::shared_ptr<LibrarySync> library;
    const std::shared_ptr<SessionReports> sessions;
    const std::shared_ptr<People> people;
    const std::shared_ptr<Friends> friends;
    const std::shared_ptr<MessageLine> messages;
    const std::shared_ptr<CommunityLine> communities;
    const std::shared_ptr<Discord> discord;
};

void make_connection(Core& core);  // reads the account that was signed in last
void begin_connection(Core& core); // starts the loops
void add_connection_commands(Commands& commands);

}
