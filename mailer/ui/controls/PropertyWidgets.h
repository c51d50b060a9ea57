#pragma once

#include "ui/controls/PropertyItems.h"

namespace mailer {

// Adds an item that needs more than a click: a number or text field, a drop-down list, a font or a colour.
PropertyItem* AddPropertyWidget(QWidget* bar, TProperty& property, const BoundItem& item);

}
