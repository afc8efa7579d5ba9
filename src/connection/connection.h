// The account on this PC, and what passes between the program and the service in the background: presence,
// the library, play sessions, what friends play.
#pragma once

#include <functional>

#include "core/commands.h"

namespace pexlo {

struct FriendPlaying; // records/people.h
struct RatePrompt;    // records/games.h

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

class Connection {
public:
    ConnectionWindows windows;
};

void make_connection(Core& core);  // reads the account that was signed in last
void begin_connection(Core& core); // starts the loops
void add_connection_commands(Commands& commands);

}
