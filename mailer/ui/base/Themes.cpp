#include "ui/base/Themes.h"

#include <QApplication>
#include <QPainter>
#include <QPalette>
#include <QProxyStyle>
#include <QStyleFactory>
#include <QStyleOption>

namespace mailer {
namespace {

struct Colors {
    QRgb window, text, base, alternate, button, muted, highlight, highlighted, link, tip;
};

constexpr Colors kLight{0xffeff0f1, 0xff232629, 0xffffffff, 0xfff7f7f7, 0xfffcfcfc,
                        0xff8a8d90, 0xff2f8fc9, 0xffffffff, 0xff1d6fa5, 0xfff7f7f7};
constexpr Colors kDark{0xff2a2e32, 0xfffcfcfc, 0xff1b1e20, 0xff232629, 0xff31363b,
                       0xff8a9094, 0xff2f7fb0, 0xfffcfcfc, 0xff4fb0e8, 0xff31363b};

// Toolbars without the bright edge that looks like a scratch on dark windows.
class FlatBars final : public QProxyStyle {
public:
    FlatBars() : QProxyStyle(QStringLiteral("Fusion")) {}
    void drawControl(ControlElement element, const QStyleOption* option, QPainter* painter,
                     const QWidget* widget) const override {
        if (element == CE_ToolBar)
            painter->fillRect(option->rect, option->palette.window());
        else
            QProxyStyle::drawControl(element, option, painter, widget);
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
    return palette;
}

}

const std::vector<std::string>& ThemeNames() {
    static const std::vector<std::string> kNames{"Default", "Light", "Dark"};
    return kNames;
}

void ApplyTheme(const std::string& name) {
    static const QString kDesktopStyle = QApplication::style()->name();
    const bool isOwn = name == "Light" || name == "Dark";
    // The desktop's own style may paint with colours of its own.
    const bool isFusion = kDesktopStyle.compare(QStringLiteral("fusion"), Qt::CaseInsensitive) == 0;
    QApplication::setStyle(isOwn || isFusion ? new FlatBars : QStyleFactory::create(kDesktopStyle));
    QApplication::setPalette(isOwn ? PaletteOf(name == "Dark" ? kDark : kLight) : QPalette());
}

}
