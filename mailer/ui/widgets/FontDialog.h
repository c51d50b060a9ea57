#pragma once

#include <QColor>
#include <QFont>

class QWidget;

namespace mailer {

// Asks for a font with its size and style and, if `color` is given, for a colour. An invalid colour stands
// for the theme's. Returns false and changes neither if the user cancels.
bool ChooseFont(QWidget* owner, QFont& font, QColor* color = nullptr);

}
