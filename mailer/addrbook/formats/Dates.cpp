#include "addrbook/formats/Dates.h"

#include <array>
#include <cstdio>

#include "core/Ascii.h"
#include "core/LocalTime.h"

namespace mailer::addrbook {

using namespace std::chrono;

namespace {

using Numbers = std::array<std::optional<int>, 6>;

// Reads six numbers of the given widths. One separator is skipped after each.
Numbers ReadNumbers(std::string_view text, std::array<int, 6> widths = {4, 2, 2, 2, 2, 2}) {
    Numbers numbers;
    for (std::size_t i = 0; i < numbers.size(); ++i) {
        for (int n = 0; n < widths[i] && !text.empty() && IsDigit(text[0]); ++n, text.remove_prefix(1))
            numbers[i] = numbers[i].value_or(0) * 10 + (text[0] - '0');
        if (!text.empty() && !IsDigit(text[0])) text.remove_prefix(1);
    }
    return numbers;
}

std::optional<year_month_day> DateOf(std::optional<int> y, std::optional<int> m, std::optional<int> d) {
    if (!y || !m || !d || *y == 0) return std::nullopt;
    const year_month_day date{year(*y), month(static_cast<unsigned>(*m)), day(static_cast<unsigned>(*d))};
    return date.ok() ? std::optional(date) : std::nullopt;
}

}

std::string FormatCompactDate(year_month_day date) {
    char text[24];
    std::snprintf(text, sizeof text, "%04d%02u%02u", int(date.year()), unsigned(date.month()),
                  unsigned(date.day()));
    return text;
}

std::string FormatDTZ(sys_seconds time) {
    const sys_days date = floor<days>(time);
    const int second = static_cast<int>((time - date).count());
    char text[40];
    std::snprintf(text, sizeof text, "T%02d%02d%02dZ", second / 3600, second / 60 % 60, second % 60);
    return FormatCompactDate(date) + text;
}

std::optional<sys_seconds> DTZToDateTime(std::string_view text, const platform::Clock& clock) {
    text = Trim(text);
    Numbers n = ReadNumbers(text);
    if (!n[0]) return std::nullopt;
    if (!n[1] || !n[2]) {
        const year_month_day today = ToLocal(clock.NowSeconds()).date;
        n[1] = n[1].value_or(unsigned(today.month()));
        n[2] = n[2].value_or(unsigned(today.day()));
    }
    const auto date = DateOf(n[0], n[1], n[2]);
    if (!date || n[3] > 23 || n[4] > 59 || n[5] > 59) return std::nullopt;
    const seconds time = hours(n[3].value_or(0)) + minutes(n[4].value_or(0)) + seconds(n[5].value_or(0));
    return ToUpperAscii(text.back()) == 'Z' ? sys_days(*date) + time : FromLocal(*date, time);
}

std::optional<year_month_day> ParseBirthday(std::string_view text) {
    text = Trim(text);
    Numbers n = ReadNumbers(text);
    const bool hasFullYear = text.size() >= 8 && text.find_first_not_of("0123456789") >= 4;
    if (!hasFullYear) return std::nullopt;
    if (const auto date = DateOf(n[0], n[1], n[2])) return date;
    if (text.find_first_not_of("0123456789") != text.npos || text.size() != 8) return std::nullopt;
    n = ReadNumbers(text, {2, 2, 4});
    return DateOf(n[2], n[1], n[0]);
}

std::string JoinBirthday(std::string_view year, std::string_view month, std::string_view day) {
    const auto y = ParseInteger<unsigned>(Trim(year)), m = ParseInteger<unsigned>(Trim(month)),
               d = ParseInteger<unsigned>(Trim(day));
    if (!m || !d) return {};
    const auto pad = [](unsigned number) { return (number < 10 ? "0" : "") + std::to_string(number); };
    return (y ? std::to_string(*y) : "-") + "-" + pad(*m) + "-" + pad(*d);
}

}
