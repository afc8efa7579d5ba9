/*
 * Callers of ask sleep on their own thread while posted tasks handle the queue and the question on
 * show. An answer, or the window's destruction, settles the question and rings the bell that its
 * caller sleeps on. The next question is shown only once that window is destroyed.
 */
#include "sdk/consent.h"

#include "windows/windows.h"

namespace pexlo {

namespace {

constexpr auto window_label = "sdk-consent";
constexpr Milliseconds between_looks{200}; // whether the game is still there

}

ConsentQuestions::ConsentQuestions(Core& core) : core_(core)
{
    core.windows->happened.listen([this](const WindowEvent& event) {
        if (event.kind != WindowEvent::Kind::Destroyed || event.label != window_label)
            return;
        // A window closed without an answer counts as a refusal; after an answer this changes
        // nothing.
        settle(false);
        shown_.reset();
        show_next();
    });
}

bool ConsentQuestions::ask(ConsentAsk what, LocalConnection& game)
{
    auto question = std::make_shared<Question>();
    question->what = std::move(what);
    core_.shell.post([this, question] {
        waiting_.push_back(question);
        show_next();
    });

    auto woke = Clock::Woke::Time;
    while (woke == Clock::Woke::Time && !game.has_ended())
        woke = core_.clock->wait(between_looks, question->answered);
    if (woke == Clock::Woke::Bell)
        return question->allowed;

    // The question may still be waiting or already be on show, so both cases are cleared.
    core_.shell.post([this, question] {
        std::erase(waiting_, question);
        if (shown_ == question)
            close_window();
    });
    return false;
}

std::optional<ConsentAsk> ConsentQuestions::shown() const
{
    return shown_ && shown_->open ? std::optional(shown_->what) : std::nullopt;
}

void ConsentQuestions::answer(const WindowPtr& window, bool allow)
{
    if (window != core_.shell.find(window_label))
        return; // the late word of an earlier question's window
    settle(allow);
    close_window();
}

void ConsentQuestions::show_next()
{
    if (shown_ || waiting_.empty())
        return;
    shown_ = std::move(waiting_.front());
    waiting_.pop_front();
    core_.windows->show_sdk_consent();
}

void ConsentQuestions::settle(bool allow)
{
    // Only the first verdict counts: a click on allow outlasts the refusal that the window's
    // destruction brings.
    if (!shown_ || !std::exchange(shown_->open, false))
        return;
    // Set before the bell rings, since the woken caller reads it at once.
    shown_->allowed = allow;
    core_.clock->ring(shown_->answered);
}

// Posted as the showing is, which may not have happened yet.
void ConsentQuestions::close_window()
{
    core_.shell.post([this, question = shown_] {
        if (shown_ == question)
            core_.windows->close(window_label);
    });
}

}
