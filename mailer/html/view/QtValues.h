#pragma once

#include <QColor>
#include <QRect>
#include <QString>
#include <string_view>

#include "html/layout/Geometry.h"
#include "html/parser/Colors.h"

// Conversions between the values of the layout and those of Qt.
namespace mailer::html {

inline QColor ToQColor(Color color) { return {RedOf(color), GreenOf(color), BlueOf(color)}; }
inline Color ToColor(const QColor& color) { return MakeColor(color.red(), color.green(), color.blue()); }

inline QString ToQString(std::string_view text) { return QString::fromUtf8(text.data(), text.size()); }
// The result refers to the characters without copying them.
inline QString BorrowQString(std::u16string_view text) {
    return QString::fromRawData(reinterpret_cast<const QChar*>(text.data()), text.size());
}

}
