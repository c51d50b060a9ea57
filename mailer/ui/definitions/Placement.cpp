#include "ui/definitions/Placement.h"

#include <charconv>

#include "core/Ascii.h"

namespace mailer {

BarPlacement BarPlacement::Parse(std::string_view text) {
    const auto number = [&](int other) {
        const std::string_view field = Trim(CutToken(text, ';'));
        int value = 0;
        const auto [end, error] = std::from_chars(field.data(), field.data() + field.size(), value);
        return error == std::errc{} && end == field.data() + field.size() ? value : other;
    };
    BarPlacement placement;
    placement.dock = Trim(CutToken(text, ';'));
    placement.position = number(0);
    placement.row = number(0);
    placement.smallGlyphs = number(0) == 1;
    placement.hidden = number(0) == 1;
    placement.floating = number(0) == 1;
    placement.left = number(100);
    placement.top = number(100);
    return placement;
}

std::string BarPlacement::ToText() const {
    const auto flag = [](bool on) { return on ? ";1" : ";"; };
    return dock + ";" + std::to_string(position) + ";" + std::to_string(row) + flag(smallGlyphs) +
           flag(hidden) + flag(floating) + ";" + std::to_string(left) + ";" + std::to_string(top);
}

}
