#include "html/view/DefaultStyle.h"

#include "html/css/Values.h"
#include "html/view/QtValues.h"
#include "html/view/ViewerCss.h"

namespace mailer::html {
namespace {

std::string FamilyDeclaration(const QFont& font) {
    std::string family = font.family().toStdString();
    std::erase_if(family, [](char c) { return c == '"' || c == '\\' || c == ';' || c == '{' || c == '}'; });
    return "font-family: \"" + family + '"';
}

std::string SizeDeclaration(const QFont& font) {
    const int pixels =
        font.pixelSize() > 0 ? font.pixelSize() : qRound(font.pointSizeF() * kPixelsPerInch / 72);
    return "font-size: " + std::to_string(pixels) + "px;";
}

}

// A table would otherwise reset the font size. It inherits the family and the colour, which it must: the
// user's colour could be unreadable on the document's background.
std::string BuildDefaultStyleSheet(const ViewStyle& style) {
    const auto color = [](const QColor& value) { return ColorToHtmlHex(ToColor(value)) + ';'; };
    std::string sheet = "body {color: " + color(style.textColor) + FamilyDeclaration(style.font) + ';' +
                        SizeDeclaration(style.font) + "background-color: " + color(style.backgroundColor) +
                        '}';
    sheet += "table {" + SizeDeclaration(style.font) + '}';
    if (style.linkColor != Qt::blue) sheet += "a[href] {color: " + color(style.linkColor) + '}';
    sheet += "pre, tt, code {" + FamilyDeclaration(style.preFont) + ", monospace;}";
    sheet += "pre {";
    if (style.preFont.resolveMask() & QFont::SizeResolved) sheet += SizeDeclaration(style.preFont);
    if (style.preColor.isValid() && style.preColor != style.textColor)
        sheet += "color: " + color(style.preColor);
    return sheet + '}';
}

}
