#pragma once

#include <string>
#include <vector>

namespace mailer {

// The colours of all windows: "Default" are the desktop's, "Light" and "Dark" our own.
const std::vector<std::string>& ThemeNames();
// A name that isn't there gives "Default".
void ApplyTheme(const std::string& name);

}
