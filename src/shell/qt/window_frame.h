#pragma once

#include <functional>
#include <memory>

#include <QWebEngineProfile>
#include <QWidget>

#include "shell/shell.h"

class QWebEngineView;

namespace pexlo {

class PageBridge;
class QtWindow;
class ResizeGrips;

// What windows need of the application around them.
struct WindowContext {
    QWebEngineProfile* profile;
    std::string page_facts;
    std::function<void(PageCall)> on_call;
    std::function<void(WindowEvent&)> on_event;
    std::function<void(std::string_view url)> open_outside;
    std::string trusted_host, trusted_authority;
};

// The native window: touched on the window thread only.
class WindowFrame final : public QWidget {
    Q_OBJECT
public:
    WindowFrame(const WindowContext& context, WindowOptions options, std::shared_ptr<QtWindow> window);
    ~WindowFrame() override;

    void destroy_now(); // without asking
    void show_in_place();
    void bring_to_front();

    QWebEngineView* view = nullptr;
    std::unique_ptr<PageBridge> bridge; // none in a window that shows an outside address

protected:
    bool event(QEvent* event) override;
    bool eventFilter(QObject* watched, QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void changeEvent(QEvent* event) override;

private:
    void load_page();
    void show_page();
    void load_outside_address();
    void report(WindowEvent::Kind kind);
    void answer_call(int id, std::string command, std::string arguments, bool bytes);
    void cut_clear_areas();

    const WindowContext& context_;
    WindowOptions options_;
    std::weak_ptr<QtWindow> window_;
    std::unique_ptr<QWebEngineProfile> own_profile_; // of an outside address
    ResizeGrips* grips_ = nullptr;
    bool cuts_clear_areas_ = false, cutting_ = false;
    bool wanted_in_front_ = false; // as soon as the window manager has it
};

}
