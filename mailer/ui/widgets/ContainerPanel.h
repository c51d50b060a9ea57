#pragma once

#include <QWidget>

#include "ui/base/Colors.h"

namespace mailer {

// A panel with thin border lines on some of its sides, in a colour that follows the theme. Its contents are
// inset by the lines. setAutoFillBackground() fills it; otherwise the parent shows through.
class TContainerPanel : public QWidget {
public:
    explicit TContainerPanel(Qt::Edges borders = {}, QWidget* parent = nullptr);

    void SetBorders(Qt::Edges borders, ThemeColour colour = ThemeColour::ItemBorder);

protected:
    void paintEvent(QPaintEvent* event) override;

private:
    ThemeColour colour_ = ThemeColour::ItemBorder;
};

}
