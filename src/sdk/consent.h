// Asks the player what games may do: one question at a time, each in a window of its own.
#pragma once

#include <deque>

#include "core/core.h"
#include "platform/local_sockets.h"
#include "records/sdk.h"
#include "shell/shell.h"

namespace pexlo {

class ConsentQuestions {
public:
    explicit ConsentQuestions(Core& core);

    // Waits for its turn and for the player. False also when the game leaves first, or the program ends.
    bool ask(ConsentAsk what, LocalConnection& game);

    // For the window's page.
    std::optional<ConsentAsk> shown() const;
    void answer(const WindowPtr& window, bool allow);

private:
    struct Question {
        ConsentAsk what;
        Bell answered;
        std::atomic<bool> allowed = false;
        bool open = true;
    };

    void show_next();
    void settle(bool allow);
    void close_window();

    Core& core_;
    // Only the window thread touches these. A question stays `shown_` until its window is gone, so that no
    // click there can count for the next one.
    std::shared_ptr<Question> shown_;
    std::deque<std::shared_ptr<Question>> waiting_;
};

}
