#pragma once

#include <string>
#include <string_view>

class QComboBox;

namespace mailer {

class Settings;

// Lists "None" and the character sets of the menus, and selects `name`, which is added if it is known but not
// offered. Each item's data is the character set's key.
void FillCharsetCombo(QComboBox& box, const Settings& settings, std::string_view name);

// Returns the name to store for the selected item; empty for "None".
std::string ChosenCharset(const QComboBox& box);

}
