#pragma once

#include <QColor>
#include <QFont>
#include <QRect>
#include <QString>

class QPainter;

namespace mailer::html {

// Draws the zigzag line that marks an error, from x1 to x2 around y.
void WavyLine(QPainter& painter, int x1, int x2, int y, const QColor& color);

// What a printout shows in place of a form control.
struct PrintedControl {
    enum class Kind { Edit, Memo, Button, ComboBox, CheckBox, RadioButton, ListBox };
    Kind kind = Kind::Edit;
    QString text; // For a list box: its items, one on each line.
    bool isChecked = false;
    QFont font;
    QSize size; // The control's size on the screen.
};

// Draws the control scaled to the width of `target`.
void DrawPrintedControl(QPainter& painter, const QRectF& target, const PrintedControl& control);

}
