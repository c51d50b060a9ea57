#pragma once

#include <string>
#include <string_view>

namespace mailer {

// The place of a bar: "dock;position;row;small glyphs;hidden;floating;left;top", each of which may be empty.
// For a popup menu only the first field is used: the control that it belongs to.
struct BarPlacement {
    std::string dock; // the control's name; none: floating
    int position = 0;
    int row = 0;
    bool smallGlyphs = false;
    bool hidden = false;
    bool floating = false;
    int left = 100;
    int top = 100;

    static BarPlacement Parse(std::string_view text);
    std::string ToText() const;
    bool operator==(const BarPlacement&) const = default;
};

}
