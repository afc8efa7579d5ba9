/*
 * Accepts games on a local socket and serves each in a session with a task of its own. The
 * sessions share the consent questions and the presence line, and stand in a guarded list so that
 * a sign-out can end them all. make_sdk must come before begin_sdk and before a consent command
 * runs, as these reach the object through core.sdk.
 */
#include "sdk/sdk.h"

#include "base/log.h"
#include "base/thread_name.h"
#include "sdk/session.h"

namespace pexlo {

class GameSdk {
public:
    explicit GameSdk(Core& core) : questions(core), core_(core), line_(core)
    {
        core.signed_out.listen([this] { end_sessions(); });
        // Once accept gives nothing more, the accepting task leaves its loop and ends the sessions
        // itself.
        core.ending.listen([this] {
            if (listener_)
                listener_->close();
        });
    }

    void listen()
    {
        auto listener = core_.system.sockets->listen("pexlo-sdk");
        if (!listener) {
            // Another Pexlo of this user, with a data folder of its own, speaks with the games.
            if (listener.error() != word("taken").error())
                log_warning("Games cannot reach Pexlo: {}", listener.error().text());
            return;
        }
        listener_ = *std::move(listener);
        core_.run([this] {
            name_thread("pexlo-sdk");
            while (auto connection = listener_->accept())
                admit(std::move(connection));
            end_sessions();
        });
    }

    ConsentQuestions questions;

private:
    static constexpr std::size_t most_sessions = 16;

    void admit(std::unique_ptr<LocalConnection> connection)
    {
        // A connection beyond the sixteenth is dropped with its owner. Only the accepting task
        // adds sessions, so the count cannot grow between this check and the push.
        if (sessions_.lock()->size() >= most_sessions)
            return;
        auto session = std::make_shared<GameSession>(core_, questions, line_, std::move(connection));
        sessions_.lock()->push_back(session);
        core_.run([this, session] {
            session->serve();
            std::erase(*sessions_.lock(), session);
        });
    }

    void end_sessions()
    {
        // Works on a copy, so the list is not locked while sessions end and erase themselves; the
        // shared pointers keep them alive meanwhile.
        for (const auto& session : sessions_.copy())
            session->end();
    }

    Core& core_;
    PresenceLine line_;
    std::unique_ptr<LocalListener> listener_;
    Guarded<std::vector<std::shared_ptr<GameSession>>> sessions_;
};

namespace {

std::optional<ConsentAsk> sdk_consent_ask(Core& core)
{
    return core.sdk->questions.shown();
}

void sdk_consent_answer(Core& core, const WindowPtr& window, bool allow)
{
    core.sdk->questions.answer(window, allow);
}

}

void make_sdk(Core& core)
{
    core.sdk = std::make_shared<GameSdk>(core);
}

void begin_sdk(Core& core)
{
    core.sdk->listen();
}

void add_sdk_commands(Commands& commands)
{
    commands.add("sdk_consent_answer", sdk_consent_answer);
    commands.add("sdk_consent_ask", sdk_consent_ask);
}

}
