// The macros for the current time, and with "O" and "ORCV" for the dates of the original.

#include <algorithm>

#include "core/LocalTime.h"
#include "store/config/MessageDate.h"
#include "templates/Macros.h"

namespace mailer::templates {
namespace {

using std::chrono::sys_seconds;

// Holds either a fixed picture with its language or a pair of styles. Format looks at the picture
// first, so the styles matter only where it is empty.
struct DateMacro {
    DateStyle date = DateStyle::None, time = DateStyle::None;
    std::string_view picture{}, language{}; // used instead of the styles
    bool takesFormat = false;
    bool worksWithoutOriginal = false; // its "O" form then yields the current time
};

// The names stand without prefix. None may begin with "O", because ExpandDateMacro would strip
// that letter as the mark of the original.
constexpr auto kDates = MakeNameTable<DateMacro>({
    {"DATE", {.date = DateStyle::Full, .takesFormat = true}},
    {"DATESHORT", {.date = DateStyle::Short}},
    {"DATEEN", {.picture = "dddd, MMMM d, yyyy", .language = "en"}},
    {"TIME", {.time = DateStyle::Short, .takesFormat = true, .worksWithoutOriginal = true}},
    {"TIMELONG", {.time = DateStyle::Medium, .worksWithoutOriginal = true}},
    {"TIMELONGEN", {.picture = "h':'mm':'ss tt", .language = "en"}},
    {"DOW", {.picture = "dddd"}},
});

// Formats by the short format language, in which case does not count: "dd.mm.yyyy hh:nn am/pm". There "m" is
// the month, except after the hour; "c", "t", "tt", "ddddd" and "dddddd" are the forms of the user's region.
std::string FormatByShortFormat(sys_seconds time, std::string_view format) {
    constexpr std::string_view kHalfDays[] = {"am/pm", "a/p", "ampm"};
    const auto has = [&](std::string_view word) { return FindNoCase(format, word) != format.npos; };
    // One half-day word anywhere switches all hours to the 12-hour clock: at 15:04, "h:n am/pm"
    // gives "3:4 pm", while "h:n" gives "15:4".
    const char hour = std::ranges::any_of(kHalfDays, has) ? 'h' : 'H';
    const bool isAfternoon = ToLocal(time).sinceMidnight >= std::chrono::hours(12);
    const auto field = [&](std::size_t count, char letter) {
        return FormatByPicture(time, std::string(count, letter));
    };

    std::string text;
    char previous = 0;
    while (!format.empty()) {
        const char c = ToLowerAscii(format[0]);
        std::size_t count = 1;
        while (count < format.size() && ToLowerAscii(format[count]) == c) ++count;
        // Quoted text is copied without its quotes. If the closing quote is missing, the rest of
        // the format is taken; count then passes the end by one, which the limit in remove_prefix
        // absorbs.
        if (c == '\'' || c == '"') {
            count = std::min(format.find(c, 1), format.size());
            text += format.substr(1, count++ - 1);
        } else if (StartsWithNoCase(format, "ampm")) {
            count = 4;
            text += field(2, 't');
        } else if (StartsWithNoCase(format, "am/pm") || StartsWithNoCase(format, "a/p")) {
            count = format[1] == '/' ? 3 : 5;
            // Picks one side of the slash and keeps the case of the format. In "am/pm" the halves
            // of 2 letters start at 0 and 3, in "a/p" those of 1 letter at 0 and 2.
            text += format.substr(isAfternoon ? count / 2 + 1 : 0, count / 2);
        } else if (c == 'd' && count > 4) {
            text +=
                FormatTimeByLocale(time, count == 5 ? DateStyle::Short : DateStyle::Full, DateStyle::None);
        } else if (c == 'd' || c == 'y' || c == 's') {
            text += field(count, c);
        } else if (c == 'm' || c == 'n') {
            // In "hh:mm" the "m" means minutes, but three or more, as in "hh mmm", mean the month
            // even after the hour.
            text += field(count, c == 'n' || (previous == 'h' && count <= 2) ? 'm' : 'M');
        } else if (c == 'h') {
            text += field(count, hour);
        } else if (c == 'z') {
            text.append(std::min<std::size_t>(count, 3), '0'); // times are whole seconds
        } else if (c == 't' || c == 'c') {
            text += FormatTimeByLocale(time, c == 'c' ? DateStyle::Short : DateStyle::None,
                                       c == 't' && count == 1 ? DateStyle::Short : DateStyle::Medium);
        } else {
            text += format.substr(0, count);
        }
        // Separators are not remembered, so the colon in "hh:mm" does not hide the hour from the
        // "m".
        if (IsAsciiLetter(c)) previous = c;
        format.remove_prefix(std::min(count, format.size()));
    }
    return text;
}

std::string Format(const DateMacro& macro, sys_seconds time, Params& params) {
    // With two parameters the first is a picture and the second its language. A single one is read
    // in the short format language instead.
    if (macro.takesFormat && params.Count() > 1) return FormatByPicture(time, params.Get(0), params.Get(1));
    if (macro.takesFormat && !params.Get(0).empty()) return FormatByShortFormat(time, params.Get(0));
    if (!macro.picture.empty()) return FormatByPicture(time, macro.picture, macro.language);
    return FormatTimeByLocale(time, macro.date, macro.time);
}

}

std::optional<TemplateText> ExpandDateMacro(Processor& processor, std::string_view name, Params& params) {
    // "ORCV" also starts with "O", so the longer prefix must be tested first: ORCVDATE and ODATE
    // both lead to DATE.
    const bool isReceived = name.starts_with("ORCV"), isOriginal = name.starts_with('O');
    const std::optional<DateMacro> macro = kDates.Find(name.substr(isReceived ? 4 : isOriginal ? 1 : 0));
    // No value means that the name is not a date macro, whereas empty text below means a date
    // macro with nothing to show.
    if (!macro) return std::nullopt;

    sys_seconds time = processor.Help().maker.clock.NowSeconds();
    if (const TMsgContent* original = processor.state.original.get(); isOriginal && original) {
        // For the sent date, the Date header overrides the stored one. The received date comes
        // from the record alone. A stored 0 counts as unknown.
        const std::uint32_t stored = isReceived ? original->record.received : original->record.date;
        if (stored != 0) time = TimeOf(stored);
        if (const auto date = original->Headers().Date(); date && !isReceived) time = date->time;
    } else if (isReceived || (isOriginal && !macro->worksWithoutOriginal)) {
        // Without an original, OTIME falls through and shows the current time, while ODATE and the
        // ORCV forms yield nothing.
        return TemplateText();
    }
    // ICU puts a narrow no-break space before "PM", which would keep an English mail from being plain ASCII.
    return OwnText(ReplaceAll(Format(*macro, time, params), "\u202F", " "), params);
}

}
