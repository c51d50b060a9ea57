#pragma once

#include <QString>

#include "core/Texts.h"

namespace mailer {

// A text of the language tables, for a window.
inline QString Lng(auto text) { return QString::fromStdString(GetLng(text)); }

}
