#pragma once

#include <chrono>
#include <string>

// A point in time is std::chrono::sys_seconds in UTC. Local time is used only for display and for comparing
// with times that the user entered.
namespace mailer {

struct LocalTime {
    std::chrono::year_month_day date;
    std::chrono::seconds sinceMidnight{};
    std::chrono::minutes offset{}; // ahead of UTC
};

LocalTime ToLocal(std::chrono::sys_seconds time);
// A local time skipped by daylight saving is moved an hour later; an ambiguous one means the first
// occurrence.
std::chrono::sys_seconds FromLocal(std::chrono::year_month_day date, std::chrono::seconds sinceMidnight);

enum class DateStyle { None, Short, Medium, Long, Full };
// Formats a time according to the user's locale, with 24 hours if Use24Hours() says so.
std::string FormatLocalTime(std::chrono::sys_seconds time, DateStyle date, DateStyle timeOfDay);
// Formats a time according to the user's locale alone. For text that is sent.
std::string FormatTimeByLocale(std::chrono::sys_seconds time, DateStyle date, DateStyle timeOfDay);
// Sets whether FormatLocalTime() replaces a clock with AM and PM. Any thread may call it.
void Use24Hours(bool on);

// Formats a size for display: "512 bytes", "1.4 KB", "3.2 MB", "1.1 GB".
std::string FormatByteSize(std::uint64_t bytes);

}
