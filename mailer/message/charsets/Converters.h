#pragma once

#include <memory>
#include <optional>
#include <string>

#include "core/Texts.h"
#include "message/charsets/Charset.h"
#include "message/charsets/UserCharsets.h"

// What stands behind a Charset. For this folder alone.
namespace mailer::detail {

// `reads` and `writes` are ICU's names or one of CharsetCatalogue.h's marks.
std::unique_ptr<const Charset> MakeCharset(std::string name, std::uint32_t codePage, const char* reads,
                                           const char* writes, std::optional<TextId> display);
std::unique_ptr<const Charset> MakeUserCharset(UserCharset table);

}
