#pragma once

#include <chrono>
#include <string>

// A point in time is std::chrono::sys_seconds, always UTC. Local time is made here, only to be shown or to
// compare with what a person set.
namespace mailer {

struct LocalTime {
    std::chrono::year_month_day date;
    std::chrono::seconds sinceMidnight{};
    std::chrono::minutes offset{}; // ahead of UTC
};

LocalTime ToLocal(std::chrono::sys_seconds time);
// A local time that the clock skips is taken an hour later; of one that comes twice, the first is meant.
std::chrono::sys_seconds FromLocal(std::chrono::year_month_day date, std::chrono::seconds sinceMidnight);

enum class DateStyle { None, Short, Medium, Long, Full };
// By the rules of the user's region.
std::string FormatLocalTime(std::chrono::sys_seconds time, DateStyle date, DateStyle timeOfDay);

// A size for people: "512 bytes", "1.4 KB", "3.2 MB", "1.1 GB".
std::string FormatByteSize(std::uint64_t bytes);

}
