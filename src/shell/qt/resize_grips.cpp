/*
 * Lays eight invisible strips over a window's edges and corners, and hands a press on one to the
 * system as the start of a resize. ResizeGrips makes them once; place() has to follow each change
 * of size or state.
 */
#include "shell/qt/resize_grips.h"

#include <QMouseEvent>
#include <QWindow>

namespace pexlo {

namespace {

constexpr int edge = 5, corner = 12; // logical pixels

class Grip final : public QWidget {
public:
    Grip(QWidget& window, Qt::Edges edges) : QWidget(&window), edges_(edges)
    {
        bool across = edges & (Qt::LeftEdge | Qt::RightEdge), along = edges & (Qt::TopEdge | Qt::BottomEdge);
        // Top left and bottom right share the diagonal that falls to the right; the other two
        // corners share the rising one.
        bool falling = edges == (Qt::TopEdge | Qt::LeftEdge) || edges == (Qt::BottomEdge | Qt::RightEdge);
        setCursor(!along    ? Qt::SizeHorCursor
                  : !across ? Qt::SizeVerCursor
                  : falling ? Qt::SizeFDiagCursor
                            : Qt::SizeBDiagCursor);
    }

    void place(QSize window)
    {
        bool left = edges_ & Qt::LeftEdge, right = edges_ & Qt::RightEdge;
        bool top = edges_ & Qt::TopEdge, bottom = edges_ & Qt::BottomEdge;
        bool is_corner = (left || right) && (top || bottom);
        int size = is_corner ? corner : edge;
        // In a window of 800 by 600 the right edge gets x 795, y 12, 5 wide and 576 high, leaving
        // 12 at both ends for the corners. The bottom right corner gets a square of 12 at 788,588.
        setGeometry(right  ? window.width() - size
                    : left ? 0
                           : corner,
                    bottom ? window.height() - size
                    : top  ? 0
                           : corner,
                    left || right ? size : window.width() - 2 * corner,
                    top || bottom ? size : window.height() - 2 * corner);
        // Of a corner only the two thin sides catch the mouse: a button may lie behind the rest.
        if (is_corner)
            setMask(QRegion(0, top ? 0 : size - edge, size, edge) |
                    QRegion(left ? 0 : size - edge, 0, edge, size));
    }

protected:
    void mousePressEvent(QMouseEvent* event) override
    {
        if (event->button() == Qt::LeftButton)
            window()->windowHandle()->startSystemResize(edges_);
    }

private:
    Qt::Edges edges_;
};

}

// The grips are children of the window, which deletes them; grips_ only points to them.
ResizeGrips::ResizeGrips(QWidget& window) : QObject(&window), window_(window)
{
    for (Qt::Edges edges : {Qt::Edges(Qt::TopEdge), Qt::Edges(Qt::BottomEdge), Qt::Edges(Qt::LeftEdge),
                            Qt::Edges(Qt::RightEdge), Qt::TopEdge | Qt::LeftEdge, Qt::TopEdge | Qt::RightEdge,
                            Qt::BottomEdge | Qt::LeftEdge, Qt::BottomEdge | Qt::RightEdge})
        grips_.push_back(new Grip(window, edges));
}

void ResizeGrips::place()
{
    for (auto* grip : grips_) {
        // A window that fills the screen has no edges to pull.
        grip->setVisible(!window_.isMaximized() && !window_.isFullScreen());
        static_cast<Grip*>(grip)->place(window_.size());
        // Keeps the grip above its siblings, which would otherwise catch the mouse first.
        grip->raise();
    }
}

}
