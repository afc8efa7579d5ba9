#pragma once

#include <map>

#include "shell/qt/qt_window.h"

class QMenu;
class QSystemTrayIcon;

namespace pexlo {

class QtShell final : public Shell {
public:
    explicit QtShell(Application& application);
    ~QtShell() override;

    Result<WindowPtr> open(WindowOptions options) override;
    WindowPtr find(std::string_view label) const override;
    std::vector<WindowPtr> windows() const override;
    std::vector<Monitor> monitors() const override;
    void emit_json(std::string_view event, std::string_view payload) override;
    std::shared_ptr<Channel> channel(const WindowPtr& window, std::string_view text) override;
    void set_tray(Tray tray) override;
    void post(std::function<void()> work) override;
    bool on_window_thread() const override;
    void exit(int code) override;

    // Takes the windows off the screen. From now on the application hears of nothing; questions are still
    // answered.
    void end();
    // Their storage is written to the disk as they go.
    void close_pages();

private:
    template <class Answer, class... Arguments>
    std::function<Answer(Arguments...)> while_running(std::function<Answer(Arguments...)> handler) const;
    void window_event(WindowEvent& event);

    Application& application_;
    std::unique_ptr<QWebEngineProfile> profile_;
    WindowContext context_;
    std::map<std::string, std::shared_ptr<QtWindow>, std::less<>>
        windows_;        // touched on the window thread only
    bool ended_ = false; // touched on the window thread only, too
    std::unique_ptr<QMenu> tray_menu_;
    std::unique_ptr<QSystemTrayIcon> tray_;
};

}
