#pragma once

#include <chrono>
#include <optional>
#include <string>
#include <string_view>

#include "core/platform/Clock.h"

// The text forms of dates in contacts, vCards and LDIF.
namespace mailer::addrbook {

// Returns the time in UTC as "20240131T235959Z".
std::string FormatDTZ(std::chrono::sys_seconds time);

// Reads year, month, day, hour, minute and second, with or without separators. Missing parts default to today
// and midnight. The time is local unless the text ends in "Z". Returns nothing for an invalid date.
std::optional<std::chrono::sys_seconds> DTZToDateTime(std::string_view text,
                                                      const platform::Clock& clock = platform::SystemClock());

// Returns the date as "20240131".
std::string FormatCompactDate(std::chrono::year_month_day date);

// Reads "20240131", "31012024" or "2024-01-31"; a time after the date is ignored. Returns nothing unless the
// text holds a complete, valid date.
std::optional<std::chrono::year_month_day> ParseBirthday(std::string_view text);

// Returns a birthday that is stored as three numbers in the form that ParseBirthday reads, or "--05-03" if
// the year is missing. Returns an empty text unless month and day are there.
std::string JoinBirthday(std::string_view year, std::string_view month, std::string_view day);

}
