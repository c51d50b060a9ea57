#pragma once

#include <string>

#include "core/base/Result.h"

namespace mailer {
class Settings;
}

// The archived forms of the hot keys and the editor's settings. A damaged stream changes nothing.
namespace mailer::backup {

std::string WriteHotKeys(const Settings& settings);
Status ReadHotKeys(std::string_view bytes, Settings& settings);

std::string WriteEditorSettings(const Settings& settings);
Status ReadEditorSettings(std::string_view bytes, Settings& settings);

}
