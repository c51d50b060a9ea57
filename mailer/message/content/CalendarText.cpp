#include "message/content/CalendarText.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <optional>
#include <vector>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "core/Unicode.h"
#include "message/content/TextNames.h"

namespace mailer {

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
            if (EqualNoCase(CutToken(each, '='), wanted)) return each;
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

// Reads "20260131", "20260131T090000" or "20260131T090000Z". A text in another form is returned as it is.
std::string TimeText(const CalendarLine& property, bool isEnd) {
    using namespace std::chrono;
    const std::string_view text = Trim(property.value);
    const auto number = [&](std::size_t start, std::size_t size) {
        return ParseInteger<unsigned>(text.substr(std::min(start, text.size()), size)).value_or(9999);
    };
    const year_month_day date(year(static_cast<int>(number(0, 4))), month(number(4, 2)), day(number(6, 2)));
    if (!date.ok()) return std::string(text);
    if (text.size() == 8) // The end of a whole day is the next one.
        return FormatLocalTime(FromLocal(sys_days(date) - days(isEnd), 12h), DateStyle::Full,
                               DateStyle::None);
    const seconds time = hours(number(9, 2)) + minutes(number(11, 2)) + seconds(number(13, 2));
    if (time >= 24h) return std::string(text);
    const std::string_view zone = property.Parameter("TZID");
    return FormatLocalTime(text.ends_with('Z') ? sys_days(date) + time : FromLocal(date, time),
                           DateStyle::Full, DateStyle::Short) +
           (zone.empty() ? "" : " (" + std::string(zone) + ")");
}

// Returns the name of somebody, or else the address.
std::string_view PersonOf(const CalendarLine& attendee) {
    std::string_view name = attendee.Parameter("CN");
    if (name.size() > 1 && name.starts_with('"') && name.ends_with('"'))
        name = name.substr(1, name.size() - 2);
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
    std::string title, times, place, answers, description;
    bool isCancelled = false, isAnswer = false;
    std::vector<std::string> open; // The components around the present line.
    for (const std::string& line : UnfoldedLines(calendar)) {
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
            if (is("DTSTART"))
                times = FormatText(NamedText::CalendarStart, TimeText(property, false)) + "\r\n" + times;
            if (is("DTEND") || is("DUE"))
                times += FormatText(NamedText::CalendarEnd, TimeText(property, true)) + "\r\n";
            if (is("STATUS")) isCancelled |= EqualNoCase(Trim(property.value), "CANCELLED");
            if (is("ATTENDEE") && isAnswer)
                answers.append(PersonOf(property)).append(": ").append(property.Parameter("PARTSTAT")) +=
                    "\r\n";
        }
    }
    std::string text = title + "\r\n\r\n";
    if (isCancelled) text += GetLng(NamedText::CalendarCancelled) + "\r\n";
    text += times + place + answers;
    if (!Trim(description).empty() && !Repeats(shownText, description)) text += "\r\n" + description + "\r\n";
    return text + "\r\n" + GetLng(NamedText::CalendarAttached) + "\r\n";
}

}
