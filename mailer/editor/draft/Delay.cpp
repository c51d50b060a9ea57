#include "editor/draft/Delay.h"

#include <algorithm>
#include <vector>

#include "core/Ascii.h"
#include "message/rfc822/HeaderDate.h"

namespace mailer::editor {

namespace {

using namespace std::chrono;

std::optional<year_month_day> ParseDate(std::string_view token) {
    const auto pieces = Split(token, '-');
    if (pieces.size() != 3) return {};
    unsigned number = 1;
    while (number <= 12 && !EqualNoCase(MonthName(month(number)), pieces[1])) ++number;
    const year_month_day date(year(ParseInteger<std::int16_t>(pieces[2]).value_or(-32768)), month(number),
                              day(ParseInteger<std::uint8_t>(pieces[0]).value_or(0)));
    return date.ok() ? std::optional(date) : std::nullopt;
}

std::optional<minutes> ParseTime(std::string_view token) {
    const auto pieces = Split(token, ':');
    if (pieces.size() < 2) return {};
    const unsigned hour = ParseInteger<unsigned>(pieces[0]).value_or(24);
    const unsigned minute = ParseInteger<unsigned>(pieces[1]).value_or(60);
    if (hour > 23 || minute > 59) return {};
    return hours(hour) + minutes(minute);
}

std::string TwoDigits(long number) { return (number < 10 ? "0" : "") + std::to_string(number); }

}

std::optional<Delay> ParseDelay(std::string_view text) {
    Delay delay;
    for (const std::string_view token : Split(text, ' ')) {
        if (token.empty()) continue;
        const int count = std::max(ParseInteger<int>(token.substr(0, token.size() - 1)).value_or(0), 0);
        const char unit = ToLowerAscii(token.back());
        if (token.find(':') != token.npos)
            delay.time = ParseTime(token);
        else if (unit == 'd')
            delay.days = count;
        else if (unit == 'h')
            delay.hours = count;
        else if (unit == 'm')
            delay.minutes = count;
        else if (token.find('-') != token.npos)
            delay.date = ParseDate(token);
    }
    if (!delay.days && !delay.hours && !delay.minutes && !delay.date && !delay.time) return {};
    return delay;
}

local_seconds DelayToDateTime(std::string_view text, local_seconds now) {
    const std::optional<Delay> delay = ParseDelay(text);
    if (!delay) return now;
    const local_days today = floor<days>(now);
    const seconds time = delay->time ? seconds(*delay->time) : now - today;
    return (delay->date ? local_days(*delay->date) : today) + time + days(delay->days) + hours(delay->hours) +
           minutes(delay->minutes);
}

std::string FormatDelay(const Delay& delay) {
    std::vector<std::string> tokens;
    if (const auto& date = delay.date)
        tokens.push_back(std::to_string(unsigned(date->day())) + "-" + std::string(MonthName(date->month())) +
                         "-" + std::to_string(int(date->year())));
    if (delay.time)
        tokens.push_back(TwoDigits(delay.time->count() / 60) + ":" + TwoDigits(delay.time->count() % 60));
    if (!delay.date && delay.days > 0) tokens.push_back(std::to_string(delay.days) + "d");
    if (!delay.time && delay.hours > 0) tokens.push_back(std::to_string(delay.hours) + "h");
    if (!delay.time && delay.minutes > 0) tokens.push_back(std::to_string(delay.minutes) + "m");
    return Join(tokens, " ");
}

}
