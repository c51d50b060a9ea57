#pragma once

#include <QLineEdit>
#include <string_view>

#include "core/SearchFolding.h"
#include "core/Unicode.h"
#include "ui/base/Colors.h"

// What the search fields of the quick template windows share.
namespace mailer::templates {

// `wanted` must have passed through FoldCase.
inline bool HasText(std::string_view text, std::string_view wanted) {
    return FoldForSearch(text).find(wanted) != std::string::npos;
}

// Tints the field red while its text is not found.
inline void ShowSearchResult(QLineEdit& field, bool isFound) {
    field.setPalette({});
    if (isFound) return;
    QPalette palette = field.palette();
    palette.setColor(QPalette::Base, BlendColors(palette.color(QPalette::Base), ErrorColor(palette), 0.35));
    field.setPalette(palette);
}

}
