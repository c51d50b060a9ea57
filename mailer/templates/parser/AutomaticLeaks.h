#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace mailer::templates {

// Like FindLeakingMacros, for a template whose messages leave by themselves. Nobody sees their recipients,
// nor what they take from the clipboard, so the macros for those count as well.
std::vector<std::string> FindAutomaticLeaks(std::string_view text);

}
