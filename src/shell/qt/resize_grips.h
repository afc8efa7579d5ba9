#pragma once

#include <vector>

#include <QWidget>

namespace pexlo {

// The edges by which a window without a system frame is resized.
class ResizeGrips final : public QObject {
public:
    explicit ResizeGrips(QWidget& window);
    void place(); // when the window has another size or state

private:
    QWidget& window_;
    std::vector<QWidget*> grips_;
};

}
