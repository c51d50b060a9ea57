/*
 * Splits a mailbox file into messages and hands them to an ImportSink. ReadMailbox gives each
 * line, together with the one after it, to Splitter::Take, which writes it to the sink or
 * recognises a separator. At a separator, Separate finishes the message before it through
 * EndMessage and sets up the state for the next. IsFromLine decides whether a line is a "From "
 * separator, using the date that GetUMboxDateEx finds in it. The last message need not have a
 * separator after it, so ReadMailbox ends it itself.
 */
#include "backup/import/UnixMailbox.h"

#include <algorithm>

#include "backup/import/ConvertedAttachments.h"
#include "backup/import/SourceFiles.h"
#include "backup/import/TextNames.h"
#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Texts.h"
#include "message/rfc822/MessageFile.h"
#include "message/rfc822/Tokens.h"

namespace mailer::backup {
namespace {

using namespace std::chrono;

constexpr std::string_view kMonths[] = {"January",   "February", "March",    "April",
                                        "May",       "June",     "July",     "August",
                                        "September", "October",  "November", "December"};
constexpr std::string_view kWeekdays[] = {"Mon", "Tue", "Wed", "Thu", "Fri", "Sat", "Sun"};
constexpr std::string_view kEudoraSeparator = "From ???@??? ";
// Mozilla's programs write when they stored the message there, not when it was received.
constexpr std::string_view kMozillaSeparator = "From - ";
constexpr char kPegasusSeparator = 26;
constexpr std::size_t kPegasusHeaderSize = 128, kLongestSeparator = 998;

// True for "Subject: x" but not for "Hello there: x", where a space follows the name instead of
// the colon. A quoted ">From " line is accepted too.
bool IsHeaderField(std::string_view line) {
    if (line.starts_with('>')) return line.starts_with(">From ");
    const auto end = std::ranges::find_if(
        line, [](char c) { return !IsAsciiLetter(c) && !IsDigit(c) && c != '-' && c != '_'; });
    return end != line.begin() && end != line.end() && *end == ':';
}

// Removes one ">" from a line that was quoted to keep it from being a separator.
std::string_view Unquoted(std::string_view line) {
    // ">>From a" becomes ">From a", while "> From a" and a line of nothing but ">" stay as they
    // are.
    const std::size_t marks = line.find_first_not_of('>');
    return marks > 0 && marks != line.npos && StartsWithNoCase(line.substr(marks), "From ") ? line.substr(1)
                                                                                            : line;
}

// Carries the state from line to line; the options and the sink must outlive it. Pegasus
// separators follow their messages, so there the first message is open from the start. In the
// other kinds, text before the first separator belongs to no message.
class Splitter {
public:
    Splitter(const MailboxOptions& options, ImportSink& sink)
        : options_(options), sink_(sink), isOpen_(options.kind == MailboxKind::Pegasus) {}

    // `ended` is false for a piece of a very long line.
    Status Take(std::string_view line, bool ended, std::string_view next) {
        const bool afterEmptyLine = std::exchange(wasEmpty_, line.empty());
        // The empty rest of a very long line is not an empty line of the message, so the piece
        // before must have ended too.
        const bool isWholeLine = std::exchange(hadEnded_, ended) && ended;
        if (options_.kind == MailboxKind::Pegasus) {
            // A line may hold several separators. Text before one ends the current message, and
            // text after it starts the next. If nothing follows, nothing is written, or the next
            // message would begin with an empty line.
            for (std::size_t at; (at = line.find(kPegasusSeparator)) != line.npos;) {
                if (auto begun = Separate(line.substr(0, at), {}); !begun) return begun;
                line.remove_prefix(at + 1);
                if (line.empty()) return {};
            }
        } else if (const std::size_t at =
                       options_.kind == MailboxKind::Eudora ? line.find(kEudoraSeparator) : line.npos;
                   at != line.npos && IsFromLine(line.substr(at), true, next)) {
            return Separate(line.substr(0, at), line.substr(at));
        } else if (IsFromLine(line, afterEmptyLine, next)) {
            return Separate({}, line);
        } else if (options_.kind == MailboxKind::Unix && line.starts_with('>')) {
            line = Unquoted(line);
        }
        if (std::exchange(holdsEmptyLine_, false))
            if (const Status written = sink_.Write("\r\n"); !written) return written;
        // Must be worked out before TakeStatus changes isInHeader_. That way the empty line that
        // ends the header is written at once, and only empty lines in the text are held back.
        const bool isInText = isOpen_ && !isInHeader_;
        if (isInHeader_) TakeStatus(line);
        hasStrayText_ |= !isOpen_ && !Trim(line).empty();
        // The empty line after a message belongs to the mailbox. The last message must not differ, because
        // the file may have grown when it is read again.
        holdsEmptyLine_ = options_.kind == MailboxKind::Unix && isInText && isWholeLine && line.empty();
        if (holdsEmptyLine_) return {};
        const Status written = sink_.Write(line);
        return written && ended ? sink_.Write("\r\n") : written;
    }

    Status EndMessage() {
        holdsEmptyLine_ = false;
        // Before the first separator there is no message to store. Text found there is reported,
        // while blank lines are taken out of the sink below and dropped.
        if (!isOpen_ && hasStrayText_) return sink_.Fail(GetLng(NamedText::ImportNoSeparator));
        auto text = sink_.TakeText();
        if (text && isEudora_) text = RebuildConvertedAttachments(*text, options_.attachments);
        if (!text) return sink_.Fail(text.error().text);
        if (!isOpen_) return {};
        return sink_.FlushMozillaMessage({.raw = *text,
                                          .flags = options_.flags | statusFlags_,
                                          .received = isMozilla_ ? FindArrivalTime(**text, date_) : date_});
    }

private:
    Status Separate(std::string_view lastLine, std::string_view separator) {
        // The order matters: the old message gets its last line and is finished with its own flags
        // and date before these are set for the new one.
        Status done = lastLine.empty() ? Status() : sink_.Write(std::string(lastLine) + "\r\n");
        if (done) done = EndMessage();
        isOpen_ = true;
        isEudora_ = options_.kind == MailboxKind::Eudora || separator.starts_with(kEudoraSeparator);
        isInHeader_ = options_.kind == MailboxKind::Unix;
        statusFlags_ = 0;
        // A separator without a usable date gives 0, the start of 1970.
        date_ = GetUMboxDateEx(separator, sink_.Context().clock.NowSeconds()).time.value_or(sys_seconds());
        isMozilla_ = separator.starts_with(kMozillaSeparator);
        return done;
    }

    // Other mail programs keep their flags as letters in these two fields.
    void TakeStatus(std::string_view line) {
        isInHeader_ = !line.empty();
        const std::size_t colon = line.find(':');
        const std::string_view name = line.substr(0, colon);
        // "Status: RO" sets Read, as the "O" is ignored, and "X-Status: AF" sets Replied and
        // Flagged.
        if (colon == line.npos || !(EqualNoCase(name, "Status") || EqualNoCase(name, "X-Status"))) return;
        for (const char letter : line.substr(colon + 1)) {
            if (letter == 'R') statusFlags_ |= MessageFlag::Read;
            if (letter == 'A') statusFlags_ |= MessageFlag::Replied;
            if (letter == 'F') statusFlags_ |= MessageFlag::Flagged;
        }
    }

    const MailboxOptions& options_;
    ImportSink& sink_;
    std::uint32_t statusFlags_ = 0;
    bool isInHeader_ = false;
    bool isOpen_; // A separator has been seen.
    bool wasEmpty_ = true, hadEnded_ = true, hasStrayText_ = false, isEudora_ = false, isMozilla_ = false;
    bool holdsEmptyLine_ = false; // It is only written if the message goes on after it.
    sys_seconds date_{};
};

}

FromLineDate GetUMboxDateEx(std::string_view line, sys_seconds now) {
    CutToken(line, ' ');
    line = Trim(line);
    CutToken(line, ' ');
    const std::vector<TRFCToken> tokens = TokenizeRFC822(line);
    std::optional<int> y, m, d, hour, minute, second;
    FromLineDate date;
    for (std::size_t i = 0; i < tokens.size(); ++i) {
        const std::string& text = tokens[i].text;
        if (tokens[i].kind != TRFCToken::Atom || text.empty()) continue;
        // A word that is neither a month nor a weekday hints at ordinary text. Words in capitals
        // are let through, since a time zone such as "GMT" may stand there.
        if (IsAsciiLetter(text[0])) {
            const auto is = [&](std::string_view name) {
                return EqualNoCase(text, name) || EqualNoCase(text, name.substr(0, 3));
            };
            if (const auto month = std::ranges::find_if(kMonths, is); month != std::end(kMonths))
                m = int(month - kMonths) + 1;
            else
                date.hasOtherWords |= std::ranges::none_of(kWeekdays, is) && text != ToUpperAscii(text);
        }
        int value = 0;
        if (!IsDigit(text[0]) ||
            std::from_chars(text.data(), text.data() + text.size(), value).ec != std::errc())
            continue;
        // The order of the tests decides what a number is. A small number is first tried as a time
        // and then as the day; only when day and month are known can it be a year, where 69 means
        // 2069 and 70 means 1970.
        if (value > 1900)
            y = std::min(value, 9999);
        else if (i + 1 < tokens.size() && tokens[i + 1].Is(':'))
            hour ? minute = value % 60 : hour = value % 24;
        else if (i > 0 && tokens[i - 1].Is(':') && hour && !second)
            (minute ? second : minute) = value % 60;
        else if (value >= 1 && value <= 31 && !d)
            d = value;
        else if (value <= 99 && d && m && !y)
            y = value + (value < 70 ? 2000 : 1900);
    }
    if (!d || !m) return date;
    // A missing year, hour or minute is taken from `now`, and missing seconds are 0. An impossible
    // day such as February 30 gives no time, and `complete` stays unset.
    const LocalTime local = ToLocal(now);
    const hh_mm_ss present(local.sinceMidnight);
    const year_month_day day = (y ? year(*y) : local.date.year()) / *m / *d;
    if (!day.ok()) return date;
    date.complete = y && hour && minute;
    date.time =
        FromLocal(day, (hour ? hours(*hour) : present.hours()) +
                           (minute ? minutes(*minute) : present.minutes()) + seconds(second.value_or(0)));
    return date;
}

bool IsFromLine(std::string_view line, bool afterEmptyLine, std::string_view nextLine) {
    if (!line.starts_with('F') || !StartsWithNoCase(line, "From ") || line.size() > kLongestSeparator)
        return false;
    std::string_view rest = Trim(line.substr(5));
    const std::string_view sender = CutToken(rest, ' ');
    // Only the presence of a date matters here, so a fixed time is passed and the result does not
    // depend on the clock.
    const FromLineDate date = GetUMboxDateEx(line, sys_days(year(2000) / 6 / 1));
    if (!afterEmptyLine) return date.complete && !date.hasOtherWords && IsHeaderField(nextLine);
    if (date.complete && !date.hasOtherWords) return true;
    // Some programs write neither sender nor date.
    const bool isBare = sender.empty() || sender == "<>";
    return (isBare || date.complete || (date.time && std::ranges::count(sender, '@') == 1)) &&
           IsHeaderField(nextLine);
}

Status ReadMailbox(std::shared_ptr<const ByteFile> file, const MailboxOptions& options, ImportSink& sink) {
    const std::uint64_t size = file->Size().ValueOr(0);
    // A Pegasus folder starts with its name, padded with zeros.
    const bool hasHeader =
        options.kind == MailboxKind::Pegasus &&
        file->ReadExactly(0, kPegasusHeaderSize).ValueOr({}).find('\0') != std::string::npos;
    // Moves `file` away, so its size and its start had to be read before.
    FileInput input(std::move(file), hasHeader ? kPegasusHeaderSize : 0);
    TTextReader reader(input);
    Splitter splitter(options, sink);
    std::string line, next;
    std::uint64_t reported = 0;
    for (bool more = reader.ReadLine(line); more; line.swap(next)) {
        more = reader.ReadLine(next);
        if (!more) next.clear();
        if (auto taken = splitter.Take(line, line.size() < TTextReader::kMaxLine, next); !taken) return taken;
        if (reader.Position() < reported) continue;
        // Progress is reported after each hundredth of the file but at least every 256 KiB or so:
        // about every 100,000 bytes for a file of 10,000,000. If Advance fails, reading stops.
        reported = reader.Position() + std::min<std::uint64_t>(256 * 1024, size / 100);
        if (auto going = sink.Advance(reader.Position(), size); !going) return going;
    }
    return reader.GetStatus() ? splitter.EndMessage() : sink.Fail(reader.GetStatus().error().text);
}

Status ReadMailbox(const std::filesystem::path& file, const MailboxOptions& options, ImportSink& sink) {
    const auto source = OpenSource(file);
    return source ? ReadMailbox(*source, options, sink) : source.error();
}

// Attachments are looked for in a directory "attach" next to the mailbox, whatever the case of its
// name.
Status ImportUnixMailbox(const std::filesystem::path& file, bool markRead, ImportSink& sink) {
    return ReadMailbox(
        file,
        {.flags = markRead ? MessageFlag::Read : 0, .attachments = FindPath(file.parent_path(), "attach")},
        sink);
}

}
