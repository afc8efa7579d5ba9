#pragma once

#include <functional>

#include <QWebEngineView>

#include "shell/shell.h"

namespace pexlo {

// Shows a page. Files that are dragged over it are the program's matter, everything else is the page's.
class PageView final : public QWebEngineView {
public:
    using OnFiles = std::function<void(WindowEvent::Kind, std::vector<std::string> paths, QPoint position)>;
    PageView(QWidget* parent, OnFiles on_files) : QWebEngineView(parent), on_files_(std::move(on_files)) {}

protected:
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dragMoveEvent(QDragMoveEvent* event) override;
    void dragLeaveEvent(QDragLeaveEvent* event) override;
    void dropEvent(QDropEvent* event) override;
    void contextMenuEvent(QContextMenuEvent* event) override;
    void childEvent(QChildEvent* event) override;
    bool eventFilter(QObject* child, QEvent* event) override;
    // A hidden page may still carry a call: it rests only when it is told to.
    void hideEvent(QHideEvent* event) override { QWidget::hideEvent(event); }

private:
    bool tell_as_repeat(QObject* child, const QKeyEvent& key);

    OnFiles on_files_;
    bool dragging_files_ = false;
    std::pair<quint32, quint64> released_; // which key, and when
};

}
