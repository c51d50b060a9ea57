#pragma once

#include <cstddef>

namespace mailer {

inline constexpr std::size_t kTextTabWidth = 8;

// The editor preferences that quoting and wrapping follow. Widths count code points.
struct TextSettings {
    std::size_t wrapColumn = 70;
    // A quote prefix must reach its first ">" within this many characters.
    std::size_t quotePosition = 20;
    // Long lines are wrapped while they are quoted.
    bool smartWrapQuotes = true;

    bool operator==(const TextSettings&) const = default;
};

// The values are process-wide; any thread may call.
TextSettings GetTextSettings();
void SetTextSettings(const TextSettings& settings);

}
