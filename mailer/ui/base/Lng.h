#pragma once

#include <QString>

#include "core/Texts.h"

namespace mailer {

namespace detail {
inline std::string TextArgument(const QString& value) { return value.toStdString(); }
template <class T>
const T& TextArgument(const T& value) {
    return value;
}
}

// Returns a translated text as a QString.
inline QString Lng(TextId text) { return QString::fromStdString(GetLng(text)); }

// Returns a translated text with its placeholders filled, like FormatText. Values may also be QStrings.
template <class... Values>
QString Lng(TextId text, const Values&... values) {
    return QString::fromStdString(FormatText(text, detail::TextArgument(values)...));
}

}
