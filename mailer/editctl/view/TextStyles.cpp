#include "editctl/view/TextStyles.h"

#include <QFontDatabase>
#include <QWidget>

#include "ui/base/Colors.h"

namespace mailer::editctl {

namespace {

using namespace FontStyleBits;

struct BuiltInStyle {
    TextStyle style;
    const char* family = nullptr;
    int size = 0;
    Qt::GlobalColor color = Qt::transparent; // transparent keeps the text colour
    int bits = 0;
};

constexpr BuiltInStyle kBuiltInStyles[] = {
    {.style = TextStyle::EvenQuote,
     .family = "Times New Roman",
     .size = 12,
     .color = Qt::red,
     .bits = Bold | Italic},
    {.style = TextStyle::OddQuote, .family = "Tahoma", .size = 20, .color = Qt::darkGreen, .bits = Italic},
    {.style = TextStyle::EvenPrefix, .size = 18, .color = Qt::red, .bits = Bold},
    {.style = TextStyle::OddPrefix, .color = Qt::darkGreen, .bits = Italic},
    {.style = TextStyle::Signature,
     .family = "Times New Roman",
     .size = 8,
     .color = Qt::darkGray,
     .bits = Italic},
    {.style = TextStyle::HeaderName,
     .family = "Courier New",
     .size = 10,
     .color = Qt::darkGreen,
     .bits = Bold},
    {.style = TextStyle::HeaderValue, .family = "Courier New", .size = 9},
};

TextLook UniformLook(const QWidget& control, const QFont& font) {
    const QPalette& palette = control.palette();
    const auto group = control.isEnabled() ? QPalette::Active : QPalette::Disabled;
    TextLook look;
    look.styles.fill({font, palette.color(group, QPalette::Text)});
    look.background = palette.color(group, QPalette::Base);
    if (IsDark(palette)) std::swap(look.matchText, look.matchBackground);
    return look;
}

}

void SetFontStyle(QFont& font, int styleBits) {
    font.setBold(styleBits & Bold);
    font.setItalic(styleBits & Italic);
    font.setUnderline(styleBits & Underline);
    font.setStrikeOut(styleBits & StrikeOut);
}

TextLook TStdStyleProvider::GetLook(const QWidget& control) const {
    const bool hasOwnFont = control.testAttribute(Qt::WA_SetFont);
    TextLook look = UniformLook(
        control, hasOwnFont ? control.font() : QFontDatabase::systemFont(QFontDatabase::FixedFont));
    for (const BuiltInStyle& builtIn : kBuiltInStyles) {
        TStdStyleRec& record = look[builtIn.style];
        if (builtIn.family) record.font.setFamilies({QString::fromLatin1(builtIn.family)});
        if (builtIn.size > 0) record.font.setPointSize(builtIn.size);
        if (builtIn.color != Qt::transparent) record.color = builtIn.color;
        SetFontStyle(record.font, builtIn.bits);
    }
    for (int index = 0; index < kTextStyleCount; ++index) {
        if (!IsLinkStyle(static_cast<TextStyle>(index))) continue;
        look.styles[index].font.setUnderline(true);
        look.styles[index].color = control.palette().color(QPalette::Link);
    }
    return look;
}

}
