#pragma once

#include <optional>

#include "ui/definitions/Identifiers.h"

class QWidget;

namespace mailer {

// Lets the user choose a glyph. 0 is the item's own, TGuiTag::kNoImage none; nothing when cancelled.
std::optional<NameId> SelectImage(QWidget* parent, NameId current, TIdentCache& names);

}
