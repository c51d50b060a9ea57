#include "ui/headergrid/HeaderColumns.h"

#include <QCoreApplication>
#include <QEvent>
#include <QWidget>

#include "store/config/Settings.h"
#include "ui/base/Colors.h"

namespace mailer {

QColor TXTHeaderEditorColumns::GetColor(HeaderColor item) const {
    const QColor& own = colors_[std::size_t(item)];
    return own.isValid() ? own : GetBuiltInColor(item);
}

QColor TXTHeaderEditorColumns::GetBuiltInColor(HeaderColor item) const {
    // Rows keep these colours, so they must not be the grey ones of a grid that is disabled for a moment.
    QPalette palette = grid_.palette();
    palette.setCurrentColorGroup(QPalette::Active);
    switch (item) {
        case HeaderColor::NameText:
            return GetThemeColour(ThemeColour::MutedText, palette);
        case HeaderColor::NameBackground:
        case HeaderColor::ValueBackground:
            return GetThemeColour(ThemeColour::CaptionFill, palette);
        case HeaderColor::ValueText:
            return palette.color(QPalette::Text);
        case HeaderColor::SelectedText:
            return palette.color(QPalette::Active, QPalette::HighlightedText);
        case HeaderColor::SelectedBackground:
            return palette.color(QPalette::Active, QPalette::Highlight);
        case HeaderColor::HotLinkText:
            return palette.color(QPalette::Link);
        case HeaderColor::Separator: // Lines mark the editor's fields; the viewer is a single block.
            return isEditor_ ? GetThemeColour(ThemeColour::ItemBorder, palette) : QColor(Qt::transparent);
        case HeaderColor::NameGradient:
            return GetColor(HeaderColor::NameBackground);
        case HeaderColor::ValueGradient:
            return GetColor(HeaderColor::ValueBackground);
    }
    return {};
}

void TXTHeaderEditorColumns::SetColor(HeaderColor item, const QColor& color) {
    colors_[std::size_t(item)] = color;
    NotifyGrid();
}

void TXTHeaderEditorColumns::LoadColors(const Settings& settings) {
    for (int i = 0; i < kHeaderColors; ++i)
        colors_[i] = ColorOfStored(isEditor_ ? settings.Get<"Header Pane/EditorColor#%d">(i + 1)
                                             : settings.Get<"Header Pane/ViewerColor#%d">(i + 1));
    NotifyGrid();
}

void TXTHeaderEditorColumns::NotifyGrid() {
    QEvent change(QEvent::PaletteChange);
    QCoreApplication::sendEvent(&grid_, &change);
}

}
