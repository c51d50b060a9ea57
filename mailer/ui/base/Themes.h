#pragma once

#include <string>
#include <vector>

namespace mailer {

// Returns the names of the colour themes. "Default" follows the desktop; "Light" and "Dark" are our own.
const std::vector<std::string>& ThemeNames();
// Applies a theme to all windows. An unknown name stands for "Default".
void ApplyTheme(const std::string& name);

}
