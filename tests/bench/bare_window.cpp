#include <cstdlib>

#include <unistd.h>

#include <QApplication>
#include <QWebEngineView>

int main(int argc, char** argv)
{
    if (geteuid() == 0)
        setenv("QTWEBENGINE_DISABLE_SANDBOX", "1", 1);
    QApplication application(argc, argv);
    QWebEngineView view;
    view.setHtml("<title>bare</title><body style='background:#070908;color:white'>.");
    view.resize(1180, 760);
    view.show();
    return QApplication::exec();
}
