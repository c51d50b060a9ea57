#include "imap/protocol/Flags.h"

#include <cstdio>

#include "core/Ascii.h"

namespace mailer::imap {

std::string SystemFlagNames(unsigned flags) {
    std::string names;
    for (const FlagName& each : kFlagNames)
        if (flags & each.flag) names += (names.empty() ? "" : " ") + std::string(each.name);
    return names;
}

std::string ColourKeyword(std::int32_t group) {
    char keyword[16];
    std::snprintf(keyword, sizeof keyword, "CG%08X", static_cast<unsigned>(group));
    return keyword;
}

std::optional<std::int32_t> ColourOfKeyword(std::string_view keyword) {
    if (keyword.size() != 10 || !keyword.starts_with("CG")) return std::nullopt;
    const auto group = ParseInteger<std::uint32_t>(keyword.substr(2), 16);
    return group ? std::optional(static_cast<std::int32_t>(*group)) : std::nullopt;
}

}
