#include "ui/base/Themes.h"

#include <QApplication>
#include <QLineEdit>
#include <QPainter>
#include <QPalette>
#include <QProxyStyle>
#include <QStyleFactory>
#include <QStyleOption>
#include <algorithm>
#include <utility>

#include "ui/base/Colors.h"
#include "ui/base/Desktop.h"
#include "ui/base/Glyphs.h"

namespace mailer {
namespace {

struct Colors {
    QRgb window, text, base, alternate, button, muted, highlight, highlighted, link, tip;
};

constexpr Colors kLight{0xffeff0f1, 0xff232629, 0xffffffff, 0xfff7f7f7, 0xfffcfcfc,
                        0xff8a8d90, 0xff2f8fc9, 0xffffffff, 0xff1d6fa5, 0xfff7f7f7};
constexpr Colors kDark{0xff2a2e32, 0xfffcfcfc, 0xff1b1e20, 0xff232629, 0xff31363b,
                       0xff8a9094, 0xff2f7fb0, 0xfffcfcfc, 0xff4fb0e8, 0xff31363b};

// Fusion with the changes that dark colours need: it derives its outlines by darkening the window colour,
// which makes them invisible there, and gives toolbars a bright edge.
class FlatStyle final : public QProxyStyle {
public:
    FlatStyle() : QProxyStyle(QStringLiteral("Fusion")) {}

    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override {
        if (const auto* tab = qstyleoption_cast<const QStyleOptionTab*>(option);
            element == CE_TabBarTabShape && tab && tab->documentMode)
            return DrawFlatTab(*tab, *painter);
        if (element != CE_ToolBar) return QProxyStyle::drawControl(element, option, painter, widget);
        painter->fillRect(option->rect, option->palette.window());
        if (widget && widget->isWindow()) DrawOutline(*option, *painter, kFrameContrast, 0);
    }

    void drawPrimitive(PrimitiveElement element, const QStyleOption* option, QPainter* painter,
                       const QWidget* widget) const override {
        QProxyStyle::drawPrimitive(element, option, painter, widget);
        if (!IsDark(option->palette)) return;
        const double indicator = option->state & State_Enabled ? kIndicatorContrast : kFrameContrast;
        if (element == PE_FrameMenu || element == PE_PanelMenu)
            DrawOutline(*option, *painter, kFrameContrast, 0);
        if (element == PE_IndicatorCheckBox) DrawOutline(*option, *painter, indicator, 0);
        if (element == PE_IndicatorRadioButton) DrawOutline(*option, *painter, indicator, 100);
    }

    // Fusion's fields and buttons differ by a pixel or two, which shows when they are side by side.
    QSize sizeFromContents(ContentsType type, const QStyleOption* option, const QSize& contents,
                           const QWidget* widget) const override {
        QSize size = QProxyStyle::sizeFromContents(type, option, contents, widget);
        const auto* frame = qstyleoption_cast<const QStyleOptionFrame*>(option);
        const bool isField = type == CT_PushButton || type == CT_ComboBox || type == CT_SpinBox ||
                             (type == CT_LineEdit && frame && frame->lineWidth > 0);
        if (isField && option)
            size.setHeight(std::max({size.height(), option->fontMetrics.height() + 9, kSmallIcon + 8}));
        return size;
    }

    int styleHint(StyleHint hint, const QStyleOption* option, const QWidget* widget,
                  QStyleHintReturn* data) const override {
        // Only some desktops ask for these icons, and Qt would take them from another set than our glyphs.
        if (hint == SH_DialogButtonBox_ButtonsHaveIcons) return false;
        // Etched text is hard to read on dark colours.
        return hint == SH_EtchDisabledText ? false : QProxyStyle::styleHint(hint, option, widget, data);
    }

    // Qt's own arrows for hidden menus and buttons are black.
    QIcon standardIcon(StandardPixmap icon, const QStyleOption* option,
                       const QWidget* widget) const override {
        if (icon == SP_ToolBarHorizontalExtensionButton) return Glyph("arrow_right_double");
        if (icon == SP_ToolBarVerticalExtensionButton) return Glyph("arrow_down_double");
        return QProxyStyle::standardIcon(icon, option, widget);
    }

private:
    static constexpr int kSmallIcon = 16;
    static constexpr double kFrameContrast = 0.25, kIndicatorContrast = 0.5;

    // Only the selected tab has a shape: the colour of the content, with a line at its outer edge.
    static void DrawFlatTab(const QStyleOptionTab& tab, QPainter& painter) {
        constexpr int kLine = 2;
        if (!(tab.state & State_Selected)) return;
        const int top = tab.shape == QTabBar::RoundedSouth ? tab.rect.bottom() + 1 - kLine : tab.rect.top();
        painter.fillRect(tab.rect, tab.palette.base());
        painter.fillRect(tab.rect.left(), top, tab.rect.width(), kLine,
                         tab.palette.color(QPalette::Active, QPalette::Highlight));
    }

    static void DrawOutline(const QStyleOption& option, QPainter& painter, double contrast,
                            double roundness) {
        const QPalette colors = QApplication::palette();
        painter.save();
        painter.setRenderHint(QPainter::Antialiasing);
        painter.setPen(
            BlendColors(colors.color(QPalette::Window), colors.color(QPalette::WindowText), contrast));
        painter.setBrush(Qt::NoBrush);
        painter.drawRoundedRect(QRectF(option.rect).adjusted(0.5, 0.5, -0.5, -0.5), roundness, roundness,
                                Qt::RelativeSize);
        painter.restore();
    }
};

QPalette PaletteOf(const Colors& colors) {
    QPalette palette(QColor::fromRgb(colors.button), QColor::fromRgb(colors.window));
    const auto set = [&](QPalette::ColorRole role, QRgb color) {
        palette.setColor(role, QColor::fromRgb(color));
    };
    set(QPalette::WindowText, colors.text);
    set(QPalette::Text, colors.text);
    set(QPalette::ButtonText, colors.text);
    set(QPalette::ToolTipText, colors.text);
    set(QPalette::ToolTipBase, colors.tip);
    set(QPalette::Base, colors.base);
    set(QPalette::AlternateBase, colors.alternate);
    set(QPalette::PlaceholderText, colors.muted);
    set(QPalette::Highlight, colors.highlight);
    set(QPalette::HighlightedText, colors.highlighted);
    set(QPalette::Link, colors.link);
    for (const auto role : {QPalette::WindowText, QPalette::Text, QPalette::ButtonText})
        palette.setColor(QPalette::Disabled, role, QColor::fromRgb(colors.muted));
    palette.setColor(QPalette::Disabled, QPalette::Base, QColor::fromRgb(colors.window));
    return palette;
}

}

const std::vector<std::string>& ThemeNames() {
    static const std::vector<std::string> kNames{"Default", "Light", "Dark"};
    return kNames;
}

void ApplyTheme(const std::string& name) {
    static const QString kDesktopStyle = QApplication::style()->name();
    static bool followsDesktop = false;
    const bool isOwn = name == "Light" || name == "Dark";
    // The desktop's style may ignore the palette, so our own colours need our own style.
    const bool isFusion = kDesktopStyle.compare(QStringLiteral("fusion"), Qt::CaseInsensitive) == 0;
    followsDesktop = !isOwn && isFusion;
    QApplication::setStyle(isOwn || isFusion ? new FlatStyle : QStyleFactory::create(kDesktopStyle));
    QApplication::setPalette(isOwn ? PaletteOf(name == "Dark" ? kDark : kLight) : QPalette());
    // GNOME's dark style leaves the GTK theme light, from which Qt takes its colours.
    if (followsDesktop) {
        static bool prefersDark = WatchDarkPreference([](bool isDark) {
            if (std::exchange(prefersDark, isDark) != isDark && followsDesktop) ApplyTheme("Default");
        });
        if (prefersDark && !IsDark(QApplication::palette())) QApplication::setPalette(PaletteOf(kDark));
    }
    // Clear buttons keep the icon of the colours in which they were made. Each is a widget of its own, which
    // is deleted here, so the fields are collected first.
    std::vector<QLineEdit*> fields;
    for (QWidget* widget : QApplication::allWidgets())
        if (auto* field = qobject_cast<QLineEdit*>(widget); field && field->isClearButtonEnabled())
            fields.push_back(field);
    for (QLineEdit* field : fields) {
        field->setClearButtonEnabled(false);
        field->setClearButtonEnabled(true);
    }
}

}
