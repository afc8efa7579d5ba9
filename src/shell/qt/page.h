#pragma once

#include <QWebEnginePage>

#include "shell/qt/window_frame.h"

namespace pexlo {

bool is_own_page(const QUrl& url);

// Keeps a page where it belongs: links that leave the program open in the user's browser, and only the
// program's own pages may use the microphone and the like.
class Page final : public QWebEnginePage {
public:
    Page(const WindowContext& context, std::function<bool(std::string_view)> may_navigate,
         QWebEngineProfile* profile, QObject* parent);

protected:
    bool acceptNavigationRequest(const QUrl& url, NavigationType type, bool main_frame) override;
    void javaScriptConsoleMessage(JavaScriptConsoleMessageLevel level, const QString& message, int line,
                                  const QString& source) override;

private:
    void open_outside(const QUrl& url);

    const WindowContext& context_;
    std::function<bool(std::string_view)> may_navigate_;
};

}
