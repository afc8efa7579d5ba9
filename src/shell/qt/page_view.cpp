#include "shell/qt/page_view.h"

#include <QContextMenuEvent>
#include <QCoreApplication>
#include <QDragEnterEvent>
#include <QMenu>
#include <QMimeData>
#include <QWebEngineContextMenuRequest>
#include <QWheelEvent>

namespace pexlo {

namespace {

std::vector<std::string> files_of(const QMimeData& dragged)
{
    std::vector<std::string> paths;
    for (const auto& url : dragged.urls())
        if (url.isLocalFile())
            paths.push_back(url.toLocalFile().toStdString());
    return paths;
}

}

void PageView::dragEnterEvent(QDragEnterEvent* event)
{
    auto paths = files_of(*event->mimeData());
    dragging_files_ = !paths.empty();
    if (!dragging_files_)
        return QWebEngineView::dragEnterEvent(event);
    event->setDropAction(Qt::CopyAction);
    event->accept();
    on_files_(WindowEvent::Kind::FilesDragged, std::move(paths), event->position().toPoint());
}

void PageView::dragMoveEvent(QDragMoveEvent* event)
{
    if (!dragging_files_)
        return QWebEngineView::dragMoveEvent(event);
    event->setDropAction(Qt::CopyAction);
    event->accept();
}

void PageView::dragLeaveEvent(QDragLeaveEvent* event)
{
    if (!std::exchange(dragging_files_, false))
        return QWebEngineView::dragLeaveEvent(event);
    on_files_(WindowEvent::Kind::DragLeft, {}, {});
}

void PageView::dropEvent(QDropEvent* event)
{
    if (!std::exchange(dragging_files_, false))
        return QWebEngineView::dropEvent(event);
    event->setDropAction(Qt::CopyAction);
    event->accept();
    on_files_(WindowEvent::Kind::FilesDropped, files_of(*event->mimeData()), event->position().toPoint());
}

// The engine's own menu offers a browser's things ("Back", "View source"); people need the ones for text.
void PageView::contextMenuEvent(QContextMenuEvent* event)
{
    const auto* request = lastContextMenuRequest();
    if (!request)
        return;
    auto can = request->editFlags();
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    auto add = [&](QWebEngineContextMenuRequest::EditFlag flag, QWebEnginePage::WebAction action) {
        if (can.testFlag(flag))
            menu->addAction(pageAction(action));
    };
    if (request->isContentEditable()) {
        add(QWebEngineContextMenuRequest::CanCut, QWebEnginePage::Cut);
        add(QWebEngineContextMenuRequest::CanCopy, QWebEnginePage::Copy);
        add(QWebEngineContextMenuRequest::CanPaste, QWebEnginePage::Paste);
        add(QWebEngineContextMenuRequest::CanSelectAll, QWebEnginePage::SelectAll);
    } else if (!request->selectedText().isEmpty()) {
        menu->addAction(pageAction(QWebEnginePage::Copy));
    }
    if (menu->isEmpty())
        delete menu;
    else
        menu->popup(event->globalPos());
}

// What draws the page is a child of the view, and comes anew with each process of the page.
void PageView::childEvent(QChildEvent* event)
{
    if (event->added())
        event->child()->installEventFilter(this);
    QWebEngineView::childEvent(event);
}

bool PageView::eventFilter(QObject* child, QEvent* event)
{
    // At Ctrl and the wheel the engine enlarges the page by itself, which no setting of the person's could
    // undo.
    if (event->type() == QEvent::Wheel &&
        static_cast<QWheelEvent*>(event)->modifiers().testFlag(Qt::ControlModifier))
        return true;
    bool is_key = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    if (is_key && tell_as_repeat(child, *static_cast<QKeyEvent*>(event)))
        return true;
    return QWebEngineView::eventFilter(child, event);
}

// A held key repeats as a release and a press of the same moment. Qt misses that where the press reaches it a
// little later, and the page would take it for a new one.
bool PageView::tell_as_repeat(QObject* child, const QKeyEvent& key)
{
    std::pair moment(key.nativeScanCode(), key.timestamp());
    if (key.type() == QEvent::KeyRelease)
        released_ = moment;
    bool has_time = key.timestamp() != 0; // what an input method passes on may have none
    if (key.type() == QEvent::KeyRelease || key.isAutoRepeat() || !has_time || moment != released_)
        return false;
    QKeyEvent repeat(key.type(), key.key(), key.modifiers(), key.nativeScanCode(), key.nativeVirtualKey(),
                     key.nativeModifiers(), key.text(), true, static_cast<quint16>(key.count()));
    repeat.setTimestamp(key.timestamp());
    QCoreApplication::sendEvent(child, &repeat);
    return true;
}

}
