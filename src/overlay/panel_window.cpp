/*
 * Shows and hides one overlay window, looked up by its label each time instead of being kept. The
 * public calls post their work, so open() and hide() run in turn and can share the two unguarded
 * fields. open() notes which window was in front, and hide() may hand the keyboard back to it. A
 * hidden window is kept for five minutes in case it is opened again, then destroyed.
 */
#include "overlay/panel_window.h"

#include "overlay/above_game.h"
#include "windows/windows.h"

namespace pexlo {

void PanelWindow::toggle()
{
    core_.shell.post([this] {
        auto window = core_.shell.find(label);
        // Visibility is read inside the posted task, so a second quick toggle sees what the first
        // one did.
        window && window->visible() ? hide(Keyboard::GiveBack) : open();
    });
}

void PanelWindow::close()
{
    core_.shell.post([this] { hide(Keyboard::GiveBack); });
}

void PanelWindow::make_way()
{
    core_.shell.post([this] {
        // The news of another's focus may be late.
        if (auto window = core_.shell.find(label); window && !window->focused())
            hide(Keyboard::Leave);
    });
}

void PanelWindow::follow_front()
{
    core_.shell.post([this] {
        auto window = core_.shell.find(label);
        if (!window || !window->visible())
            return;
        auto own = core_.system.processes->own();
        // When the front process is unknown it counts as our own, and the panel stays.
        if (core_.system.desktop->foreground_process().value_or(own) != own)
            hide(Keyboard::Leave);
    });
}

void PanelWindow::destroy()
{
    core_.shell.post([this] {
        hide(Keyboard::GiveBack);
        if (auto window = core_.shell.find(label))
            window->destroy();
    });
}

void PanelWindow::open()
{
    auto settings = settings_.copy();
    // Asked before the panel takes the focus; afterwards the answer could be the panel itself.
    auto front = core_.system.desktop->front_window();
    if (!settings.enabled || !settings.panel)
        return;
    auto place = monitor_of(core_.shell, front);
    was_in_front_ = front.transform([](const FrontWindow& window) { return window.id; });
    // Wakes the task that waits to destroy the window. The null left behind also stops a destroy
    // that was already posted.
    if (auto bell = std::exchange(used_again_, nullptr))
        core_.clock->ring(*bell);

    auto window = core_.shell.find(label);
    if (!window)
        window = core_.shell.open(above_game(label, "Pexlo overlay", place)).value_or(nullptr);
    if (!window)
        return;
    window->resize({place.width, place.height});
    window->move({place.x, place.y});
    window->show();
    window->focus();
    core_.windows->refresh_seen(label);
    window->emit(events::overlay_open);
}

void PanelWindow::hide(Keyboard keyboard)
{
    auto window = core_.shell.find(label);
    if (!window || !window->visible())
        return;
    window->hide();
    core_.windows->refresh_seen(label);
    if (keyboard == Keyboard::GiveBack && was_in_front_)
        core_.system.desktop->bring_to_front(*was_in_front_);
    destroy_when_unused();
}

// Hidden, it opens again at once; but it costs memory.
void PanelWindow::destroy_when_unused()
{
    used_again_ = std::make_shared<Bell>();
    core_.run([this, bell = used_again_] {
        if (core_.clock->wait(Minutes(5), *bell) != Clock::Woke::Time)
            return;
        core_.shell.post([this, bell] {
            // The wait may run out just as the panel opens again. Only if this hide's bell is
            // still the current one has nothing happened since.
            if (auto window = core_.shell.find(label); window && used_again_ == bell)
                window->destroy();
        });
    });
}

}
