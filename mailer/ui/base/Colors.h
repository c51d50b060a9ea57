#pragma once

#include <QColor>
#include <QPalette>
#include <cstdint>

// Colours derived from the theme, and colours as settings store them. Ask for them while painting, so that a
// change of theme takes effect at once.
namespace mailer {

// Mixes two colours channel by channel: a share of 0 returns `a`, a share of 1 returns `b`.
QColor BlendColors(const QColor& a, const QColor& b, double share);

bool IsDark(const QPalette& palette);

enum class ThemeColour {
    Accent,
    CaptionFill,     // the background of header blocks
    ItemBorder,      // thin lines between and around things
    TintedReference, // a medium grey in the hue of the accent
    MutedText,       // labels and secondary text
};
QColor GetThemeColour(ThemeColour kind, const QPalette& palette);

// Returns a red that is readable on the palette's background.
QColor ErrorColor(const QPalette& palette);

// A stored colour is 00BBGGRR, a system colour (FF0000nn), or a marker for "follow the theme". An invalid
// QColor stands for that marker.
QColor ColorOfStored(std::int32_t stored);
std::int32_t StoredColorOf(const QColor& color);

}
