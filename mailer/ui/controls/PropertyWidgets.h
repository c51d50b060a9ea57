#pragma once

#include <QColor>
#include <QIcon>

#include "ui/controls/PropertyItems.h"

namespace mailer {

// The items that are more than a click: fields for numbers and text, drop-down lists, fonts, colours.
PropertyItem* AddPropertyWidget(QWidget* bar, TProperty& property, const BoundItem& item);

// A small square; a crossed one for no colour.
QIcon ColorIcon(const QColor& color);

}
