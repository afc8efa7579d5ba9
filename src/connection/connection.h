// The account on this PC, and what passes between the program and the service in the background: presence,
// the library, play sessions, what friends play.
#pragma once

#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "core/commands.h"
#include "qr/link_code.h"

namespace pexlo {

struct FriendPlaying; // records/people.h
struct RatePrompt;    // records/games.h

// Parts of the connection, each with a header of its own that only connection/ includes.
class Account;
class Friends;
class LibrarySync;
class MessageLine;
class Pairing;
class PresenceReports;
class SessionReports;

// What the connection has the shell show; app/ fills these before the loops begin. They are called on threads
// of the background and return at once.
struct ConnectionWindows {
    // A friend has just begun to play.
    std::function<void(const FriendPlaying&)> show_friend_playing = [](const FriendPlaying&) {};
    // False while a question is open already, or while a game fills the screen and nothing may appear above
    // it.
    std::function<bool()> may_ask_for_rating = [] { return false; };
    std::function<void(const RatePrompt&)> ask_for_rating = [](const RatePrompt&) {};
};

// The link through which the phone that approved this PC hands over the account's message keys.
struct PhoneLink {
    std::string id;
    Secret secret; // for asking the service about the link
    LinkKeys keys;
};

// What a game tells about itself through the game SDK.
struct SdkPresence {
    std::string app, environment, name;
    std::string line; // "Level 3, two players"
    json params;
    bool same_game = false; // as the one that Pexlo sees being played
    std::string startedAt;  // filled in by the connection
};

class Connection {
public:
    explicit Connection(Core& core);

    ConnectionWindows windows;
    // For e2e/ to fill: called after a pairing that showed a code for phones, whoever approved it.
    std::function<void(PhoneLink)> take_message_keys = [](PhoneLink) {};

    // The code that is being shown, while a pairing is open.
    std::optional<std::string> pairing_code() const;
    // What friends see beside the game. Both return at once.
    void set_sdk_presence(std::optional<SdkPresence> presence);
    void set_community_activity(std::optional<std::string> kind); // "VOICE", "SHARING"
    // After a change at the service: of the account's name or picture, of whom the person follows.
    Result<> read_profile();
    void forget_friends();

    const std::shared_ptr<Account> account;
    const std::shared_ptr<Pairing> pairing;
    const std::shared_ptr<PresenceReports> presence;
    const std::shared_ptr<LibrarySync> library;
    const std::shared_ptr<SessionReports> sessions;
    const std::shared_ptr<Friends> friends;
    const std::shared_ptr<MessageLine> messages;
};

void make_connection(Core& core);  // reads the account that was signed in last
void begin_connection(Core& core); // starts the loops
void add_connection_commands(Commands& commands);

}
