// The account on this PC, and what passes between the program and the service in the background: presence,
// the library, play sessions, what friends play.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "core/commands.h"
#include "qr/link_code.h"

namespace pexlo {

struct FriendPlaying; // records/people.h

// Parts of the connection, each with a header of its own that only connection/ includes.
class Account;
class Friends;
class LibrarySync;
class MessageLine;
class Pairing;
class PresenceReports;
class SessionReports;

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

    Signal<const FriendPlaying&> friend_began_playing;
    // After a pairing that showed a code for phones, whoever approved it.
    Signal<const PhoneLink&> paired_with_link;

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
