#pragma once

#include <span>

#include "core/Texts.h"
#include "organizer/TimeUtil.h"
#include "organizer/ui/events/TextNames.h"

// The choices that several pages of the event editor offer.
namespace mailer::organizer {

inline constexpr TextId kUnitNames[] = {NamedText::SchSeconds, Text::Minutes, Text::Hours, Text::Days,
                                        Text::Weeks,           Text::Months};

constexpr std::span<const TextId> UnitsUpTo(TimeUnit last) { return {kUnitNames, std::size_t(last) + 1}; }

inline constexpr TextId kMonthNames[] = {
    NamedText::SchJanuary,   NamedText::SchFebruary, NamedText::SchMarch,    NamedText::SchApril,
    NamedText::SchMay,       NamedText::SchJune,     NamedText::SchJuly,     NamedText::SchAugust,
    NamedText::SchSeptember, NamedText::SchOctober,  NamedText::SchNovember, NamedText::SchDecember};

}
