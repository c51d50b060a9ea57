#include "ui/widgets/ContainerPanel.h"

#include <QPainter>

namespace mailer {

TContainerPanel::TContainerPanel(Qt::Edges borders, QWidget* parent) : QWidget(parent) {
    SetBorders(borders);
}

void TContainerPanel::SetBorders(Qt::Edges borders, ThemeColour colour) {
    colour_ = colour;
    setContentsMargins(borders.testFlag(Qt::LeftEdge), borders.testFlag(Qt::TopEdge),
                       borders.testFlag(Qt::RightEdge), borders.testFlag(Qt::BottomEdge));
    update();
}

void TContainerPanel::paintEvent(QPaintEvent*) {
    QPainter painter(this);
    for (const QRect& line : QRegion(rect()) - contentsRect())
        painter.fillRect(line, GetThemeColour(colour_, palette()));
}

}
