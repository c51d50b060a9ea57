#pragma once

#include <QString>
#include <string_view>

namespace mailer::editctl {

inline QString ToQString(std::u16string_view text) {
    return QStringView(text.data(), static_cast<qsizetype>(text.size())).toString();
}

// The result refers to the given text.
inline std::u16string_view ViewOf(QStringView text) {
    return {text.utf16(), static_cast<std::size_t>(text.size())};
}

}
