#pragma once

#include <QColor>
#include <QFont>
#include <array>

#include "editctl/buffer/TextStrings.h"

class QWidget;

namespace mailer::editctl {

struct TStdStyleRec {
    QFont font;
    QColor color;
};

// The fonts and colours of one control. All colours are valid.
struct TextLook {
    std::array<TStdStyleRec, kTextStyleCount> styles;
    QColor background;
    QColor matchText = Qt::white;
    QColor matchBackground = Qt::black;

    TStdStyleRec& operator[](TextStyle style) { return styles[static_cast<int>(style)]; }
    const TStdStyleRec& operator[](TextStyle style) const { return styles[static_cast<int>(style)]; }
};

// The bits of a stored font style.
namespace FontStyleBits {
enum : int { Bold = 1, Italic = 2, Underline = 4, StrikeOut = 8 };
}
void SetFontStyle(QFont& font, int styleBits);

// Decides what the text styles look like. A provider may serve many controls, each of which asks again when
// its font or palette changes. This one has a built-in table and uses the desktop's fixed-pitch font, unless
// the control was given a font of its own.
class TStdStyleProvider {
public:
    virtual ~TStdStyleProvider() = default;
    virtual TextLook GetLook(const QWidget& control) const;
};

}
