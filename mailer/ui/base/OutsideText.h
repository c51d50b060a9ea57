#pragma once

#include <QString>

class QLabel;
class QWidget;

// Qt interprets labels and tooltips as HTML, where <img> reads local files, and "&" in captions as an
// accelerator. Text from mail, servers, files or the user must pass through one of these functions.
namespace mailer {

// Returns a caption for a menu item, button or tab that shows the text literally, on one line.
QString LiteralCaption(QString text);

// Returns a tooltip that shows the text literally. An empty text stays empty.
QString LiteralToolTip(const QString& text);

// Creates a label that shows this text, and any text set later, literally.
QLabel* MakeLiteralLabel(const QString& text, QWidget* parent = nullptr);

}
