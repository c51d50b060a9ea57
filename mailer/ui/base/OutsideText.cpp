#include "ui/base/OutsideText.h"

#include <QLabel>
#include <algorithm>

namespace mailer {

QString LiteralCaption(QString text) {
    // In a menu item, a tab would start the shortcut column.
    for (QChar& c : text)
        if (c.unicode() < u' ' || c == QChar::LineSeparator || c == QChar::ParagraphSeparator) c = u' ';
    return text.replace(u'&', QStringLiteral("&&"));
}

QString LiteralToolTip(const QString& text) {
    if (text.isEmpty()) return text;
    // Text that may wrap gets a narrow column, in which even a short address is broken.
    constexpr qsizetype kMaxLine = 100;
    const bool isShort =
        std::ranges::all_of(text.split(u'\n'), [](const QString& line) { return line.size() <= kMaxLine; });
    return QStringLiteral("<p style=\"white-space:%1\">").arg(isShort ? "pre" : "pre-wrap") +
           text.toHtmlEscaped() + QStringLiteral("</p>");
}

QLabel* MakeLiteralLabel(const QString& text, QWidget* parent) {
    auto* label = new QLabel(parent);
    label->setTextFormat(Qt::PlainText);
    label->setText(text);
    return label;
}

}
