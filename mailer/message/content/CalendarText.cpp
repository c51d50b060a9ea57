#include "message/content/CalendarText.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <cstdio>
#include <cstdlib>
#include <optional>
#include <vector>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/content/TextNames.h"
#include "message/rfc822/HeaderDate.h"

namespace mailer {

using namespace std::chrono;

namespace {

// One line of a calendar: NAME;PARAMETER=VALUE:value.
struct CalendarLine {
    std::string_view name, parameters, value;

    explicit CalendarLine(std::string_view line) {
        bool isQuoted = false;
        std::size_t colon = 0;
        while (colon < line.size() && (isQuoted || line[colon] != ':')) isQuoted ^= line[colon++] == '"';
        parameters = line.substr(0, colon);
        name = CutToken(parameters, ';');
        value = colon < line.size() ? line.substr(colon + 1) : "";
    }

    std::string_view Parameter(std::string_view wanted) const {
        for (std::string_view each : Split(parameters, ';'))
            if (EqualNoCase(CutToken(each, '='), wanted)) {
                const bool isQuoted = each.size() > 1 && each.starts_with('"') && each.ends_with('"');
                return isQuoted ? each.substr(1, each.size() - 2) : each;
            }
        return {};
    }
};

std::string Unescape(std::string_view value) {
    std::string text;
    for (std::size_t i = 0; i < value.size(); ++i)
        if (value[i] != '\\' || i + 1 == value.size())
            text += value[i];
        else if (const char next = value[++i]; next == 'n' || next == 'N')
            text += "\r\n";
        else
            text += next;
    return text;
}

// Reads "20260131", "20260131T090000" or "20260131T090000Z" as what a clock shows, whatever its zone.
std::optional<sys_seconds> ReadClock(std::string_view text) {
    const auto number = [&](std::size_t start, std::size_t size) {
        return ParseInteger<unsigned>(text.substr(std::min(start, text.size()), size)).value_or(9999);
    };
    const year_month_day date(year(static_cast<int>(number(0, 4))), month(number(4, 2)), day(number(6, 2)));
    if (!date.ok()) return std::nullopt;
    if (text.size() == 8) return sys_days(date);
    const seconds time = hours(number(9, 2)) + minutes(number(11, 2)) + seconds(number(13, 2));
    return time < 24h ? std::optional(sys_days(date) + time) : std::nullopt;
}

// Returns when a rule such as "FREQ=YEARLY;BYMONTH=10;BYDAY=-1SU" last applied. Nothing if it has another
// form and has not ended.
std::optional<sys_seconds> FindLast(std::string_view rule, seconds timeOfDay, sys_seconds clock) {
    constexpr std::string_view kDays = "SUMOTUWETHFRSA";
    unsigned inMonth = 0;
    int count = 0;
    std::size_t dayName = kDays.npos;
    bool isOther = false;
    std::optional<sys_seconds> end;
    for (std::string_view value : Split(rule, ';')) {
        const std::string_view name = CutToken(value, '=');
        if (name == "UNTIL") end = ReadClock(value);
        if (name == "BYMONTH") inMonth = ParseInteger<unsigned>(value).value_or(0);
        isOther |= name == "BYMONTHDAY";
        if (name != "BYDAY" || value.size() < 3) continue;
        dayName = kDays.find(value.substr(value.size() - 2));
        count = ParseInteger<int>(value.substr(0, value.size() - 2)).value_or(0);
    }
    if (end > clock) end.reset();
    const bool isLast = count == -1;
    if (isOther || !month(inMonth).ok() || dayName > kDays.size() || (!isLast && (count < 1 || count > 4)))
        return end;
    // The end is in UTC, where the last time may be on the day before.
    if (end) clock = std::min(clock, *end + days(1));
    const weekday day(static_cast<unsigned>(dayName / 2));
    for (year_month in = year_month_day(floor<days>(clock)).year() / month(inMonth);; in -= years(1)) {
        const sys_days date = isLast ? sys_days(in / day[last]) : sys_days(in / day[unsigned(count)]);
        if (date + timeOfDay <= clock) return date + timeOfDay;
    }
}

// Returns how far a zone that the calendar defines is ahead of UTC when its clocks show this time. The name
// of a zone does not tell it: in summer, "GMT Standard Time" is not GMT.
std::optional<seconds> FindOffset(const std::vector<std::string>& calendar, std::string_view zone,
                                  sys_seconds clock) {
    bool isWanted = false;
    std::string_view rule;
    seconds timeOfDay{}, ahead{}, found{};
    std::optional<sys_seconds> change, lastChange;
    for (const std::string& line : calendar) {
        const CalendarLine property(line);
        const std::string_view value = Trim(property.value);
        if (property.name == "TZID") isWanted = Unescape(value) == zone;
        if (!isWanted) continue;
        if (property.name == "DTSTART" || property.name == "RDATE") {
            for (const std::string_view each : Split(value, ',')) {
                const std::optional<sys_seconds> time = ReadClock(each);
                if (!time) return std::nullopt;
                timeOfDay = *time - floor<days>(*time);
                if (*time <= clock) change = std::max(change, time);
            }
        } else if (property.name == "RRULE") {
            rule = value;
        } else if (property.name == "TZOFFSETTO") {
            const auto date = ParseRFCDate("1 Jan 2000 00:00:00 " + std::string(value.substr(0, 5)));
            if (!date) return std::nullopt;
            ahead = date->zone;
        } else if (property.name == "END") {
            if (value == "VTIMEZONE") break;
            if (change && !rule.empty() && !(change = FindLast(rule, timeOfDay, clock))) return std::nullopt;
            if (change > lastChange) {
                lastChange = change;
                found = ahead;
            }
            rule = {};
            change.reset();
        }
    }
    return lastChange ? std::optional(found) : std::nullopt;
}

std::string TimeText(const std::vector<std::string>& calendar, const CalendarLine& property, bool isEnd,
                     bool isWholeDay) {
    const std::string_view text = Trim(property.value);
    const std::optional<sys_seconds> clock = ReadClock(text);
    if (!clock) return std::string(text);
    const sys_days date = floor<days>(*clock);
    if (text.size() == 8) // The end of a whole day is the next one.
        return FormatLocalTime(FromLocal(date - days(isEnd), 12h), DateStyle::Full, DateStyle::None);
    // Someone who receives this text in a forwarded message may be in another time zone.
    const auto format = [](sys_seconds time) {
        const int offset = static_cast<int>(ToLocal(time).offset.count()), size = std::abs(offset);
        char zone[40];
        std::snprintf(zone, sizeof zone, " (UTC%c%02d:%02d)", offset < 0 ? '-' : '+', size / 60, size % 60);
        return FormatLocalTime(time, DateStyle::Full, DateStyle::Short) + zone;
    };
    if (text.ends_with('Z')) return format(*clock);
    const std::string_view zone = property.Parameter("TZID");
    if (!isWholeDay && !zone.empty())
        if (const auto offset = FindOffset(calendar, zone, *clock)) return format(*clock - *offset);
    return FormatLocalTime(FromLocal(date, *clock - date), DateStyle::Full, DateStyle::Short) +
           (zone.empty() ? "" : " (" + std::string(zone) + ")");
}

// Returns the name of somebody, or else the address.
std::string_view PersonOf(const CalendarLine& attendee) {
    const std::string_view name = attendee.Parameter("CN");
    if (!Trim(name).empty()) return name;
    constexpr std::string_view kScheme = "mailto:";
    return attendee.value.substr(StartsWithNoCase(attendee.value, kScheme) ? kScheme.size() : 0);
}

std::vector<std::string> UnfoldedLines(std::string_view calendar) {
    std::vector<std::string> lines;
    for (const std::string_view line : SplitLines(calendar))
        if (!lines.empty() && (line.starts_with(' ') || line.starts_with('\t')))
            lines.back() += line.substr(1);
        else
            lines.emplace_back(line);
    return lines;
}

// Returns the letters and digits of a text. Plain text and HTML have different spaces and punctuation, and
// plain text also has the target of each link: "Join<https://...>".
std::string WordsOf(std::string_view text) {
    std::string words;
    const char* noLinkBefore = text.data(); // Each character is looked at only once.
    while (!text.empty()) {
        if (text.front() == '<' && text.data() >= noLinkBefore) {
            const std::size_t end = std::min(text.find_first_of("> \r\n"), text.size());
            if (end < text.size() && text[end] == '>') {
                text.remove_prefix(end + 1);
                continue;
            }
            noLinkBefore = text.data() + end;
        }
        const std::string_view rest = text;
        if (u_isalnum(static_cast<UChar32>(TakeCharacter(text))))
            words += rest.substr(0, rest.size() - text.size());
    }
    return words;
}

// Returns whether the text has every line of the description, in order. Long lines are compared by their
// start.
bool Repeats(std::string_view text, std::string_view description) {
    constexpr std::size_t kCompared = 200;
    const std::string words = WordsOf(text);
    std::size_t at = 0;
    for (const std::string_view line : SplitLines(description)) {
        const std::string wanted = WordsOf(line).substr(0, kCompared);
        at = words.find(wanted, at);
        if (at == words.npos) return false;
        at += wanted.size();
    }
    return true;
}

}

std::string DescribeCalendar(std::string_view calendar, std::string_view shownText) {
    const std::vector<std::string> lines = UnfoldedLines(calendar);
    std::string title, repeats, place, answers, description;
    std::optional<CalendarLine> start, end;
    bool isCancelled = false, isAnswer = false;
    std::vector<std::string> open; // The components around the present line.
    for (const std::string& line : lines) {
        const CalendarLine property(line);
        const auto is = [&](std::string_view name) { return EqualNoCase(property.name, name); };
        if (is("BEGIN")) {
            open.push_back(ToUpperAscii(Trim(property.value)));
        } else if (is("END")) {
            if (open.size() == 2 && open.back() != "VTIMEZONE") break;
            if (!open.empty()) open.pop_back();
        } else if (open.size() == 1 && is("METHOD")) {
            isCancelled = EqualNoCase(Trim(property.value), "CANCEL");
            isAnswer = EqualNoCase(Trim(property.value), "REPLY");
        } else if (open.size() == 2 && open.back() != "VTIMEZONE") {
            if (is("SUMMARY")) title = Unescape(property.value);
            if (is("DESCRIPTION")) description = Unescape(property.value);
            if (is("LOCATION") && !Trim(property.value).empty())
                place = FormatText(NamedText::CalendarPlace, Unescape(property.value)) + "\r\n";
            if (is("DTSTART")) start = property;
            if (is("DTEND") || is("DUE")) end = property;
            if (is("RRULE") || is("RDATE")) repeats = GetLng(NamedText::CalendarRepeats) + "\r\n";
            if (is("STATUS")) isCancelled |= EqualNoCase(Trim(property.value), "CANCELLED");
            if (is("ATTENDEE") && isAnswer)
                answers.append(PersonOf(property)).append(": ").append(property.Parameter("PARTSTAT")) +=
                    "\r\n";
        }
    }
    // Some programs give whole days from midnight to midnight. They are the same days everywhere.
    const auto isMidnight = [](const auto& time) { return !time || Trim(time->value).ends_with("T000000"); };
    const bool isWholeDay = isMidnight(start) && isMidnight(end);
    std::string text = title + "\r\n\r\n";
    if (isCancelled) text += GetLng(NamedText::CalendarCancelled) + "\r\n";
    if (start)
        text += FormatText(NamedText::CalendarStart, TimeText(lines, *start, false, isWholeDay)) + "\r\n";
    if (end) text += FormatText(NamedText::CalendarEnd, TimeText(lines, *end, true, isWholeDay)) + "\r\n";
    text += repeats + place + answers;
    if (!Trim(description).empty() && !Repeats(shownText, description)) text += "\r\n" + description + "\r\n";
    return text + "\r\n" + GetLng(NamedText::CalendarAttached) + "\r\n";
}

}
