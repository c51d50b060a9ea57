#include "ui/base/OutsideText.h"

#include <QLabel>

namespace mailer {

QString LiteralCaption(QString text) {
    // In a menu item, a tab would start the shortcut column.
    for (QChar& c : text)
        if (c.unicode() < u' ') c = u' ';
    return text.replace(u'&', QStringLiteral("&&"));
}

QString LiteralToolTip(const QString& text) {
    if (text.isEmpty()) return text;
    return QStringLiteral("<p style=\"white-space:pre-wrap\">") + text.toHtmlEscaped() +
           QStringLiteral("</p>");
}

QLabel* MakeLiteralLabel(const QString& text, QWidget* parent) {
    auto* label = new QLabel(parent);
    label->setTextFormat(Qt::PlainText);
    label->setText(text);
    return label;
}

}
