/*
 * Opens one plain browser window and, whenever its page sets a title that starts with "open", a
 * further one. The title signal is connected before the page is loaded, and the event loop then
 * carries both kinds of window.
 */
#include <cstdlib>

#include <unistd.h>

#include <QApplication>
#include <QWebEngineView>

namespace {

// As large as a call's, and its page may use the microphone.
void open_further_window()
{
    // Nobody holds this pointer: closing the window, also from its page, deletes it.
    auto* view = new QWebEngineView;
    view->setAttribute(Qt::WA_DeleteOnClose);
    QObject::connect(view->page(), &QWebEnginePage::windowCloseRequested, view, &QWidget::close);
    QObject::connect(view->page(), &QWebEnginePage::featurePermissionRequested, view,
                     [view](const QUrl& origin, QWebEnginePage::Feature feature) {
                         view->page()->setFeaturePermission(origin, feature,
                                                            QWebEnginePage::PermissionGrantedByUser);
                     });
    // Browsers offer the microphone only to secure origins, and localhost counts as one.
    view->setHtml("<title>further</title><body style='background:#070908;color:white'>.",
                  QUrl("http://localhost/"));
    view->resize(880, 560);
    view->show();
}

}

int main(int argc, char** argv)
{
    // Chromium refuses to start as root with its sandbox on. The variable must be set before the
    // engine starts.
    if (geteuid() == 0)
        setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 1);
    QApplication application(argc, argv);
    QWebEngineView view;
    // The one way in which a page without a bridge can ask for something.
    QObject::connect(&view, &QWebEngineView::titleChanged, [](const QString& title) {
        if (title.startsWith("open"))
            open_further_window();
    });
    view.setHtml("<title>bare</title><body style='background:#070908;color:white'>.");
    view.resize(1180, 760);
    view.show();
    return QApplication::exec();
}
