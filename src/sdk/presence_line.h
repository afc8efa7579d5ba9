// The one line that friends see beside the game. It belongs to the session that set it last.
#pragma once

#include "connection/connection.h"
#include "platform/local_sockets.h"

namespace pexlo {

class PresenceLine {
public:
    explicit PresenceLine(Core& core);

    void set(const LocalConnection& game, SdkPresence presence);
    void clear(const LocalConnection& game); // unless another game has set one since

private:
    bool is_being_played(ProcessId process) const;
    void compare_with_played_game();

    Core& core_;
    std::mutex changing_; // held until the connection has heard of a change: two must not overtake each other
    const LocalConnection* owner_ = nullptr;
    SdkPresence presence_;
};

}
