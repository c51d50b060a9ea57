/*
 * Reads and writes text files as lists of UTF-16 lines, and converts the texts and times that
 * stand in the fields of such a line. Bytes go through DecodeStoredLines first, and the field
 * functions then work on the pieces. Splitting a line at its semicolons is left to the caller.
 */
#include "viewer/downloads/StoredLines.h"

#include <algorithm>
#include <cstdio>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Unicode.h"

namespace mailer::viewer {

std::vector<std::string> DecodeStoredLines(std::string_view bytes) {
    const bool isBigEndian = bytes.starts_with("\xFE\xFF");
    // Without a mark the bytes count as little-endian, which is what EncodeStoredLines writes.
    if (isBigEndian || bytes.starts_with("\xFF\xFE")) bytes.remove_prefix(2);
    const std::string text = Utf8OfUtf16Bytes(bytes, isBigEndian);
    std::vector<std::string> lines;
    for (const std::string_view line : SplitLines(text))
        if (!line.empty()) lines.emplace_back(line);
    return lines;
}

std::string EncodeStoredLines(const std::vector<std::string>& lines) {
    std::string bytes;
    for (const std::string& line : lines)
        for (const char16_t unit : Utf16Of(line + "\r\n"))
            bytes += {static_cast<char>(unit), static_cast<char>(unit >> 8)};
    return bytes;
}

std::string EncodeField(std::string_view text) {
    std::string field(text);
    // Control characters go first. In the other order this would also erase the 2 that stands for
    // a semicolon.
    std::erase_if(field, [](unsigned char c) { return c < ' '; });
    std::ranges::replace(field, ';', '\2');
    return field;
}

std::string DecodeField(std::string_view field) { return ReplaceAll(std::string(field), "\2", ";"); }

std::string EncodeTime(std::chrono::sys_seconds time) {
    // Rounding down keeps the seconds of the day from being negative for times before 1970.
    const auto day = std::chrono::floor<std::chrono::days>(time);
    const std::chrono::year_month_day date(day);
    const int seconds = static_cast<int>((time - day).count());
    char text[64];
    std::snprintf(text, sizeof text, "%04d-%02u-%02uT%02d:%02d:%02dZ", static_cast<int>(date.year()),
                  static_cast<unsigned>(date.month()), static_cast<unsigned>(date.day()), seconds / 3600,
                  seconds / 60 % 60, seconds % 60);
    return text;
}

std::optional<std::chrono::sys_seconds> DecodeTime(std::string_view field) {
    using namespace std::chrono;
    int first = 0, second = 0, third = 0, hour = 0, minute = 0, sec = 0;
    char separator = 0;
    // Four values are enough, so a date without a time means midnight.
    if (std::sscanf(std::string(field).c_str(), "%4d%c%2d%*c%4d%*c%2d:%2d:%2d", &first, &separator, &second,
                    &third, &hour, &minute, &sec) < 4)
        return std::nullopt;
    // For 2024-03-05 the first number is 2024 and the third is 5, so they change places. 3/5/2024
    // becomes 5 March, while 25/12/2024 already has its day first.
    if (first > 31)
        std::swap(first, third);
    else if (separator == '/' && first <= 12) // month first, as in the United States
        std::swap(first, second);
    if (first < 1 || first > 31 || second < 1) return std::nullopt;
    const year_month_day date{year(third), month(second), day(first)};
    if (!date.ok() || third < 1970) return std::nullopt;
    // 12 AM becomes 0 and 12 PM stays 12.
    if (EndsWithNoCase(field, "AM") || EndsWithNoCase(field, "PM"))
        hour = hour % 12 + (EndsWithNoCase(field, "PM") ? 12 : 0);
    const seconds time = hours(hour) + minutes(minute) + seconds(sec);
    return field.ends_with('Z') ? sys_days(date) + time : FromLocal(date, time);
}

}
