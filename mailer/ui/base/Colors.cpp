#include "ui/base/Colors.h"

#include <QGuiApplication>

namespace mailer {
namespace {

constexpr std::int32_t kFollowTheme = 0x20000000;
constexpr std::uint32_t kSystemColor = 0xFF000000;
constexpr int kReferenceGrey = 155;

constexpr struct {
    std::uint32_t number;
    QPalette::ColorRole role;
} kSystemColors[] = {
    {5, QPalette::Base},
    {8, QPalette::Text},
    {13, QPalette::Highlight},
    {14, QPalette::HighlightedText},
    {15, QPalette::Window},
    {16, QPalette::Mid},
    {17, QPalette::PlaceholderText},
    {18, QPalette::WindowText},
    {23, QPalette::ToolTipText},
    {24, QPalette::ToolTipBase},
    {26, QPalette::Link},
};

}

QColor BlendColors(const QColor& a, const QColor& b, double share) {
    const auto mix = [&](int x, int y) { return qRound(x + (y - x) * share); };
    return {mix(a.red(), b.red()), mix(a.green(), b.green()), mix(a.blue(), b.blue())};
}

bool IsDark(const QPalette& palette) {
    return palette.color(QPalette::Window).lightness() < palette.color(QPalette::WindowText).lightness();
}

QColor GetThemeColour(ThemeColour kind, const QPalette& palette) {
    const QColor accent = palette.color(QPalette::Active, QPalette::Highlight);
    const QColor window = palette.color(QPalette::Window), text = palette.color(QPalette::WindowText);
    switch (kind) {
        case ThemeColour::Accent:
            break;
        case ThemeColour::CaptionFill:
            return BlendColors(palette.color(QPalette::Base), window, 0.65);
        case ThemeColour::ItemBorder:
            return BlendColors(window, text, 0.2);
        case ThemeColour::TintedReference:
            return QColor::fromHsl(accent.hslHue(), accent.hslSaturation(), kReferenceGrey);
        case ThemeColour::MutedText:
            return BlendColors(window, text, 0.64);
    }
    return accent;
}

QColor ErrorColor(const QPalette& palette) { return IsDark(palette) ? QColor(0xff7b72) : QColor(0xd01c1c); }

QColor ColorOfStored(std::int32_t stored) {
    const auto value = static_cast<std::uint32_t>(stored);
    if (value <= 0xFFFFFF) return QColor(stored & 0xFF, stored >> 8 & 0xFF, stored >> 16);
    for (const auto& [number, role] : kSystemColors)
        if (value == (kSystemColor | number)) return QGuiApplication::palette().color(role);
    return {};
}

std::int32_t StoredColorOf(const QColor& color) {
    return color.isValid() ? color.red() | color.green() << 8 | color.blue() << 16 : kFollowTheme;
}

}
