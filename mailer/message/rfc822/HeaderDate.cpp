/*
 * Reads the dates of header fields leniently and writes them in the forms of mail and IMAP.
 * ParseRFCDate cuts the text into words and numbers with DateReader; TakeNumber and TakeWord sort
 * these into a Fields by what has been found so far, not by a fixed layout. DateOf picks day,
 * month and year after the whole text is read, because the zone may decide which number is the
 * month. Formatting goes the other way: the zone is added to the UTC time before the day and the
 * clock are taken from it.
 */
#include "message/rfc822/HeaderDate.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <cstdlib>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/NameTable.h"

namespace mailer {

namespace {

using namespace std::chrono;

constexpr auto kMonthNames = MakeNameTable<int>({
    {"jan", 1},  {"january", 1},  {"feb", 2},    {"february", 2},  {"mar", 3},  {"march", 3},
    {"apr", 4},  {"april", 4},    {"may", 5},    {"jun", 6},       {"june", 6}, {"jul", 7},
    {"july", 7}, {"aug", 8},      {"august", 8}, {"sep", 9},       {"sept", 9}, {"september", 9},
    {"oct", 10}, {"october", 10}, {"nov", 11},   {"november", 11}, {"dec", 12}, {"december", 12},
});

// Hours ahead of UTC. The single letters are those of the old mail standard; a name that is not here says
// nothing.
constexpr auto kZones = MakeNameTable<int>({
    {"EST", -5}, {"EDT", -4}, {"CST", -6}, {"CDT", -5}, {"MST", -7}, {"MDT", -6}, {"PST", -8},
    {"PDT", -7}, {"CET", 1},  {"CEST", 2}, {"MSK", 3},  {"A", -1},   {"B", -2},   {"C", -3},
    {"D", -4},   {"E", -5},   {"F", -6},   {"G", -7},   {"H", -8},   {"I", -9},   {"K", -10},
    {"L", -11},  {"M", -12},  {"N", 1},    {"O", 2},    {"P", 3},    {"Q", 4},    {"R", 5},
    {"S", 6},    {"T", 7},    {"U", 8},    {"V", 9},    {"W", 10},   {"X", 11},   {"Y", 12},
});

// The words and numbers of a date, each with the character that stood before it.
class DateReader {
public:
    explicit DateReader(std::string_view text) : rest_(text) {}

    struct Piece {
        std::string_view text;
        int number = -1; // -1 for a word
        char before = ' ';
        explicit operator bool() const { return !text.empty(); }
    };

    // Skips to the next letter or digit and keeps the last character skipped, so the 0300 of
    // "+0300" comes with its '+'. An empty piece marks the end of the text.
    Piece Next() {
        Piece piece;
        while (!rest_.empty() && !IsDigit(rest_[0]) && !IsAsciiLetter(rest_[0])) {
            piece.before = rest_[0];
            // Comments go as a whole, so the name in "+0300 (MSK)" is not read as a zone.
            if (rest_[0] == '(')
                SkipComment();
            else
                rest_.remove_prefix(1);
        }
        if (rest_.empty()) return piece;
        // A piece holds either digits or letters: "1Nov2005" gives 1, "Nov" and 2005.
        const auto same =
            IsDigit(rest_[0]) ? [](char c) { return IsDigit(c); } : [](char c) { return IsAsciiLetter(c); };
        std::size_t size = 0;
        while (size < rest_.size() && same(rest_[size])) ++size;
        piece.text = rest_.substr(0, size);
        rest_.remove_prefix(size);
        if (IsDigit(piece.text[0])) {
            piece.number = 0;
            // Eight digits fit an int, while a longer run could overflow it. The text keeps its
            // full size.
            for (char c : piece.text.substr(0, 8)) piece.number = piece.number * 10 + (c - '0');
        }
        return piece;
    }
    // Whether the separator and a number come next. A colon may have white space around it.
    bool Follows(char separator) const {
        const auto skipSpace = [&](std::string_view text) { return separator == ':' ? Trim(text) : text; };
        const std::string_view rest = skipSpace(rest_);
        if (!rest.starts_with(separator)) return false;
        const std::string_view number = skipSpace(rest.substr(1));
        return !number.empty() && IsDigit(number[0]);
    }

private:
    // Starts at the '(' and counts nested ones. A comment that is not closed takes the rest of the
    // text.
    void SkipComment() {
        for (int depth = 0; !rest_.empty();) {
            const char c = rest_[0];
            rest_.remove_prefix(1);
            if (c == '(') ++depth;
            if (c == ')' && --depth == 0) return;
        }
    }

    std::string_view rest_;
};

struct Fields {
    std::array<int, 3> numbers{}; // day and year, or three numbers
    std::size_t count = 0;
    std::size_t firstSize = 0; // digits of the first one
    int month = 0;
    int hour = 0, minute = 0, second = 0;
    bool hasTime = false, hasZone = false;
    int zone = 0; // minutes ahead of UTC

    // A month name after three numbers turns this false again, so TakeNumber also checks the size
    // of the array before it stores a number.
    bool HasDate() const { return count == (month ? 2 : 3); }
};

// The order of the tests matters. In "Nov 1 10:11:12 2005" the last number follows the time, but
// it has no sign and the year is still wanted, so it is not taken for a zone.
void TakeNumber(Fields& fields, const DateReader::Piece& piece, DateReader& reader) {
    const bool isSigned = piece.before == '+' || piece.before == '-';
    // "10.20.30" comes from where people write it so.
    const char mark = fields.HasDate() && reader.Follows('.') ? '.' : ':';
    // Until the date is complete, a dot can only separate its parts, as in "01.11.2005".
    if (!fields.hasTime && reader.Follows(mark)) {
        fields.hasTime = true;
        fields.hour = piece.number;
        fields.minute = reader.Next().number;
        if (reader.Follows(mark)) fields.second = reader.Next().number;
        if (reader.Follows('.')) reader.Next(); // a fraction
    } else if (fields.hasTime && !fields.hasZone && (isSigned || fields.HasDate())) {
        // "+0530" is the number 530, which gives 5 hours and 30 minutes, so 330 minutes.
        int hours = piece.number / 100, minutes = piece.number % 100;
        if (piece.text.size() <= 2) { // "+02:00", "+2"
            hours = piece.number;
            minutes = reader.Follows(':') ? reader.Next().number : 0;
        }
        // Set even for an impossible offset: the zone then stays 0 and later pieces cannot replace
        // it.
        fields.hasZone = true;
        if (hours < 24 && minutes < 60) fields.zone = (hours * 60 + minutes) * (piece.before == '-' ? -1 : 1);
    } else if (!fields.HasDate() && fields.count < fields.numbers.size()) {
        if (fields.count == 0) fields.firstSize = piece.text.size();
        fields.numbers[fields.count++] = piece.number;
    } else if (!fields.hasTime) { // HHMM or HHMMSS
        fields.hasTime = true;
        // "1011" becomes 101100 and then 10:11:00; "101112" is used as it stands. ParseRFCDate
        // refuses what is out of range.
        const int whole = piece.text.size() > 4 ? piece.number : piece.number * 100;
        fields.hour = whole / 10000;
        fields.minute = whole / 100 % 100;
        fields.second = whole % 100;
    }
}

void TakeWord(Fields& fields, std::string_view word) {
    if (const auto month = kMonthNames.Find(word); month && fields.month == 0) {
        fields.month = *month;
    } else if (EqualNoCase(word, "PM")) {
        // 12 PM stays 12, while 12 AM below becomes 0.
        if (fields.hour < 12) fields.hour += 12;
    } else if (EqualNoCase(word, "AM")) {
        if (fields.hour == 12) fields.hour = 0;
    } else if (const auto hours = kZones.Find(word); hours && fields.hasTime && !fields.hasZone) {
        // Requiring a time first keeps the T of "2005-11-01T10:11:12" from becoming a zone.
        fields.hasZone = true;
        fields.zone = *hours * 60;
    }
}

std::optional<year_month_day> DateOf(const Fields& fields) {
    int yearNumber = fields.numbers[1], monthNumber = fields.month, dayNumber = fields.numbers[0];
    if (!fields.HasDate()) return std::nullopt;
    if (fields.month) {
        // "2005 Nov 1" has the year first.
        if (fields.firstSize == 4) std::swap(yearNumber, dayNumber);
    } else if (fields.firstSize == 4) { // 2005-11-01
        yearNumber = fields.numbers[0];
        monthNumber = fields.numbers[1];
        dayNumber = fields.numbers[2];
    } else {
        monthNumber = fields.numbers[0];
        dayNumber = fields.numbers[1];
        yearNumber = fields.numbers[2];
        // East of Greenwich the day comes first.
        if (fields.zone > 0 || monthNumber > 12) std::swap(monthNumber, dayNumber);
        // "11/25/2005" with zone +0100 was swapped to month 25, so this restores month 11 and day
        // 25.
        if (monthNumber > 12) std::swap(monthNumber, dayNumber);
    }
    // 5 gives 2005 and 99 gives 1999. Three digits count from 1900, so 105 is 2005 too.
    if (yearNumber < 50)
        yearNumber += 2000;
    else if (yearNumber <= 200)
        yearNumber += 1900;
    const year_month_day date{year(yearNumber), month(static_cast<unsigned>(monthNumber)),
                              day(static_cast<unsigned>(dayNumber))};
    // The year is tested as an int because std::chrono::year ends at 32767. ok() refuses days such
    // as 30 February.
    if (yearNumber > 9999 || !date.ok()) return std::nullopt;
    return date;
}

}

// The month must be ok(). The view has no terminator after its three letters, so callers print it
// with "%.3s".
std::string_view MonthName(month month) {
    constexpr std::string_view kNames = "JanFebMarAprMayJunJulAugSepOctNovDec";
    return kNames.substr(3 * (unsigned(month) - 1), 3);
}

// c_encoding() counts from Sunday as 0, so Tuesday starts at offset 6.
std::string_view DayName(weekday day) {
    constexpr std::string_view kNames = "SunMonTueWedThuFriSat";
    return kNames.substr(3 * day.c_encoding(), 3);
}

std::string FormatImapDate(sys_days day, char padding) {
    const year_month_day date(day);
    char text[32];
    std::snprintf(text, sizeof text, "%2u-%.3s-%04d", unsigned(date.day()), MonthName(date.month()).data(),
                  int(date.year()));
    // "%2u" leaves a space before a single digit; with '0' as padding the result is "01-Nov-2005".
    if (text[0] == ' ') text[0] = padding;
    return text;
}

std::optional<HeaderDate> ParseRFCDate(std::string_view text) {
    Fields fields;
    // The limit bounds the work on overlong values.
    DateReader reader(text.substr(0, 1000));
    while (const DateReader::Piece piece = reader.Next()) {
        if (piece.number >= 0)
            TakeNumber(fields, piece, reader);
        else
            TakeWord(fields, piece.text);
    }
    const std::optional<year_month_day> date = DateOf(fields);
    // Second 60 is a leap second. The sum below turns it into 59, so that it stays in its minute.
    if (!date || fields.hour > 23 || fields.minute > 59 || fields.second > 60) return std::nullopt;
    const minutes zone(fields.zone);
    // A missing time means midnight. 10:11:12 with zone +0300 is stored as 07:11:12 UTC.
    return HeaderDate{sys_days(*date) + hours(fields.hour) + minutes(fields.minute) +
                          seconds(std::min(fields.second, 59)) - zone,
                      zone};
}

std::string FormatRFCDate(const HeaderDate& date) {
    const sys_seconds written = date.time + date.zone;
    // floor rounds down for times before 1970 too, so the time of day is not negative.
    const sys_days midnight = floor<days>(written);
    const year_month_day day(midnight);
    const hh_mm_ss time(written - midnight);
    // The sign is printed separately, as -30 minutes has 0 hours, which would lose it.
    const int zone = static_cast<int>(std::abs(date.zone.count()));
    const char sign = date.zone.count() < 0 ? '-' : '+';
    const auto number = [](auto value) { return static_cast<int>(value.count()); };
    char text[80];
    std::snprintf(text, sizeof text, "%.3s, %u %.3s %04d %02d:%02d:%02d %c%02d%02d", DayName(midnight).data(),
                  unsigned(day.day()), MonthName(day.month()).data(), int(day.year()), number(time.hours()),
                  number(time.minutes()), number(time.seconds()), sign, zone / 60, zone % 60);
    return text;
}

std::string FormatRFCDate(sys_seconds time) { return FormatRFCDate(HeaderDate{time, ToLocal(time).offset}); }

// Clamping comes before the cast, which would turn one second before 1970 into the year 2106.
std::uint32_t ToStoredSeconds(sys_seconds time) {
    return static_cast<std::uint32_t>(
        std::clamp<std::int64_t>(time.time_since_epoch().count(), 0, UINT32_MAX));
}

}
