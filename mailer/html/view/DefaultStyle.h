#pragma once

#include <string>

namespace mailer::html {

struct ViewStyle;

// Returns the style sheet that a document's own rules override.
std::string BuildDefaultStyleSheet(const ViewStyle& style);

}
