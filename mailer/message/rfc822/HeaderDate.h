#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Parsing and formatting of the dates in header fields.
namespace mailer {

struct HeaderDate {
    std::chrono::sys_seconds time; // the moment, in UTC
    std::chrono::minutes zone{0};  // The sender's offset from UTC.
    bool operator==(const HeaderDate&) const = default;
};

// Parses the standard form, forms with a two-digit year or a named or missing zone, "Tue Nov 1 10:11:12
// 2005", "1-Nov-2005", "01.11.2005" and "2005-11-01". Returns nothing if the text holds no date.
std::optional<HeaderDate> ParseRFCDate(std::string_view text);

// "Tue, 1 Nov 2005 10:11:12 +0300"
std::string FormatRFCDate(const HeaderDate& date);
// Formats the time in the local time zone.
std::string FormatRFCDate(std::chrono::sys_seconds time);

// The English abbreviations that mail headers, IMAP and mailbox files use: "Jan", "Mon".
std::string_view MonthName(std::chrono::month month);
std::string_view DayName(std::chrono::weekday day);
// Returns a date of IMAP, " 1-Nov-2005". A day of one digit has `padding` before it.
std::string FormatImapDate(std::chrono::sys_days day, char padding = ' ');

// Message bases store times as unsigned 32-bit seconds, which last until 2106. Other times are clamped.
std::uint32_t ToStoredSeconds(std::chrono::sys_seconds time);

}
