#pragma once

#include <memory>
#include <optional>
#include <string>

#include "core/Texts.h"
#include "message/charsets/Charset.h"
#include "message/charsets/UserCharsets.h"

// The implementations of Charset. They are private to this module.
namespace mailer::detail {

// `reads` and `writes` are ICU converter names, or one of the special values in CharsetCatalogue.h.
std::unique_ptr<const Charset> MakeCharset(std::string name, std::uint32_t codePage, const char* reads,
                                           const char* writes, std::optional<TextId> display);
std::unique_ptr<const Charset> MakeUserCharset(UserCharset table);

}
