#pragma once

#include <QColor>
#include <array>

class QWidget;

namespace mailer {

class Settings;

// In the order in which the settings store them.
enum class HeaderColor {
    NameText,
    NameBackground,
    ValueText,
    ValueBackground,
    SelectedText,
    SelectedBackground,
    HotLinkText,
    Separator,
    NameGradient,
    ValueGradient,
};
inline constexpr int kHeaderColors = 10;

// The colours of a header grid's two columns. Those that are not set follow the theme.
class TXTHeaderEditorColumns {
public:
    TXTHeaderEditorColumns(QWidget& grid, bool isEditor) : grid_(grid), isEditor_(isEditor) {}

    QColor GetColor(HeaderColor item) const;
    QColor GetBuiltInColor(HeaderColor item) const;
    // An invalid colour restores the built-in one.
    void SetColor(HeaderColor item, const QColor& color);
    // Takes the user's colours for the viewer or the editor.
    void LoadColors(const Settings& settings);

private:
    void NotifyGrid();

    QWidget& grid_;
    const bool isEditor_;
    std::array<QColor, kHeaderColors> colors_;
};

}
