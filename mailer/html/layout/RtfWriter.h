#pragma once

#include <cstdint>
#include <string>

#include "html/layout/FormatDocument.h"

namespace mailer::html {

// Returns the document as RTF in pure ASCII, without pictures and controls. `codePage` is that of the
// document's character set and only selects the default language.
std::string WriteRtf(const FormatDocument& document, std::uint32_t codePage);

}
