#include "core/LocalTime.h"

#include <unicode/calendar.h>
#include <unicode/smpdtfmt.h>
#include <unicode/timezone.h>
#include <unicode/uchar.h>

#include <atomic>
#include <cstdio>
#include <ctime>
#include <memory>

namespace mailer {

using namespace std::chrono;

namespace {

std::atomic<bool> use24Hours = false;

std::string Utf8(const icu::UnicodeString& text) {
    std::string bytes;
    return text.toUTF8String(bytes);
}

icu::DateFormat::EStyle StyleOf(DateStyle style) {
    switch (style) {
        case DateStyle::Short:
            return icu::DateFormat::kShort;
        case DateStyle::Medium:
            return icu::DateFormat::kMedium;
        case DateStyle::Long:
            return icu::DateFormat::kLong;
        case DateStyle::Full:
            return icu::DateFormat::kFull;
        default:
            return icu::DateFormat::kNone;
    }
}

// Governments change the clock at short notice. The system learns the new rules, but the ICU of a
// distribution keeps those of its release.
seconds OffsetAt(sys_seconds time) {
    const std::time_t count = time.time_since_epoch().count();
    std::tm parts{};
    return ::localtime_r(&count, &parts) ? seconds(parts.tm_gmtoff) : 0s;
}

// Turns "h:mm a" into "H:mm".
icu::UnicodeString With24Hours(const icu::UnicodeString& pattern) {
    icu::UnicodeString result;
    bool isQuoted = false;
    for (int i = 0; i < pattern.length(); ++i) {
        const char16_t c = pattern[i];
        if (c == u'\'') isQuoted = !isQuoted;
        if (!isQuoted && (c == u'a' || c == u'b' || c == u'B')) {
            // In "y/M/d ah:mm", the space separates the date from the hour.
            const bool isBeforeHour = i + 1 < pattern.length() && u_isalpha(pattern[i + 1]);
            while (!isBeforeHour && !result.isEmpty() && u_isUWhiteSpace(result[result.length() - 1]))
                result.truncate(result.length() - 1);
        } else if (!result.isEmpty() || !u_isUWhiteSpace(c)) {
            result += !isQuoted && (c == u'h' || c == u'K') ? u'H' : c;
        }
    }
    return result;
}

std::string Format(sys_seconds time, DateStyle date, DateStyle timeOfDay, bool with24Hours) {
    const std::unique_ptr<icu::DateFormat> format(
        icu::DateFormat::createDateTimeInstance(StyleOf(date), StyleOf(timeOfDay)));
    if (!format) return {};
    if (auto* simple = dynamic_cast<icu::SimpleDateFormat*>(format.get()); simple && with24Hours) {
        icu::UnicodeString pattern;
        simple->applyPattern(With24Hours(simple->toPattern(pattern)));
    }
    format->setTimeZone(*icu::TimeZone::getGMT());
    icu::UnicodeString text;
    return Utf8(
        format->format(static_cast<double>((time + OffsetAt(time)).time_since_epoch().count()) * 1000, text));
}

}

LocalTime ToLocal(sys_seconds time) {
    const seconds offset = OffsetAt(time);
    const sys_seconds local = time + offset;
    const sys_days day = floor<days>(local);
    return {year_month_day(day), local - day, duration_cast<minutes>(offset)};
}

sys_seconds FromLocal(year_month_day date, seconds sinceMidnight) {
    const sys_seconds local = sys_days(date) + sinceMidnight;
    const sys_seconds byEarlierOffset = local - OffsetAt(local - days(1));
    if (byEarlierOffset + OffsetAt(byEarlierOffset) == local) return byEarlierOffset;
    const sys_seconds byLaterOffset = local - OffsetAt(local + days(1));
    return byLaterOffset + OffsetAt(byLaterOffset) == local ? byLaterOffset : byEarlierOffset;
}

std::string FormatLocalTime(sys_seconds time, DateStyle date, DateStyle timeOfDay) {
    return Format(time, date, timeOfDay, use24Hours);
}

std::string FormatTimeByLocale(sys_seconds time, DateStyle date, DateStyle timeOfDay) {
    return Format(time, date, timeOfDay, false);
}

void Use24Hours(bool on) { use24Hours = on; }

std::string FormatByteSize(std::uint64_t bytes) {
    if (bytes < 1024) return std::to_string(bytes) + " bytes";
    char text[32];
    const double value = static_cast<double>(bytes);
    if (bytes < (1u << 20))
        std::snprintf(text, sizeof text, "%.1f KB", value / 1024);
    else if (bytes < (1u << 30))
        std::snprintf(text, sizeof text, "%.1f MB", value / (1 << 20));
    else
        std::snprintf(text, sizeof text, "%.1f GB", value / (1 << 30));
    return text;
}

}
