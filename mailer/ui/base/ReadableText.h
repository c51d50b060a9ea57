#pragma once

#include <QColor>
#include <QPalette>

namespace mailer {

// Returns the colour itself if text in it is readable on the palette's background, otherwise one of the same
// hue that is. For colours that the user may have chosen in a lighter or darker theme.
QColor ReadableTextColor(const QColor& color, const QPalette& palette);

}
