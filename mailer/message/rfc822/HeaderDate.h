#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Dates as headers write them.
namespace mailer {

struct HeaderDate {
    std::chrono::sys_seconds time; // the moment, in UTC
    std::chrono::minutes zone{0};  // the writer's clock was so far ahead of UTC
    bool operator==(const HeaderDate&) const = default;
};

// Reads every form found in mail: the standard one, those with a two-digit year, with a zone by name or with
// none, "Tue Nov 1 10:11:12 2005", "1-Nov-2005", "01.11.2005" and "2005-11-01". Nothing when there is no
// date in it; the caller then takes the time at which the message came.
std::optional<HeaderDate> ParseRFCDate(std::string_view text);

// "Tue, 1 Nov 2005 10:11:12 +0300"
std::string FormatRFCDate(const HeaderDate& date);
// The same moment by the clock of this machine.
std::string FormatRFCDate(std::chrono::sys_seconds time);

// "2005-11-01T10:11:12+03:00"
std::string FormatIsoDate(const HeaderDate& date);

// Message bases keep times in 32 bits without a sign: they reach to the year 2106. What lies outside comes to
// the nearer end.
std::uint32_t ToStoredSeconds(std::chrono::sys_seconds time);
constexpr std::chrono::sys_seconds FromStoredSeconds(std::uint32_t seconds) {
    return std::chrono::sys_seconds(std::chrono::seconds(seconds));
}

}
