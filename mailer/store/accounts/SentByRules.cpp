#include "store/accounts/SentByRules.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <optional>
#include <utility>

#include "core/Ascii.h"
#include "core/MailAddress.h"
#include "crypto/Hash.h"
#include "store/accounts/Account.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"

namespace mailer {

namespace {

// A note has the form of an id: two spaces, which no id of a server begins with, a letter for the kind of
// mail, and the digests of the address and the message. A "+" follows for each earlier mail of this kind,
// address and message on the same day. Before the mail is stored, the note is written with a "?" and the
// mail's Message-ID; after that, without them. The letter "h" is that of a HeaderNote.
constexpr std::string_view kPrefix = "  ", kKinds = "acfrnx";
constexpr std::size_t kAddressDigits = 16, kMessageDigits = 24;
constexpr char kRepeated = '+', kBegun = '?';
// Stands for the kind in a note of NoteOfRepeatedMail, whose only digest is that of the server's id.
constexpr char kRepeatedMail = 'x';

constexpr std::int64_t kDaysKept = 365;
// The day may have been noted in another time zone.
constexpr std::int64_t kDaysAhead = 1;

std::string Digest(std::string_view text, std::size_t digits) {
    return crypto::LowerHex(crypto::Hash(crypto::HashKind::Sha256, text)).substr(0, digits);
}

std::string NoteOf(SentByRules::Kind kind, const std::string& addressDigest) {
    return std::string(kPrefix) + static_cast<char>(kind) + addressDigest;
}

std::string LineOf(std::int64_t day, const std::string& note) {
    return LineOf(ReceivedEntry{.day = day, .uidl = note});
}

// Returns the day of a note, and nothing for other lines.
std::optional<std::int64_t> DayOf(std::string_view line) {
    constexpr std::size_t kLength = kPrefix.size() + 1 + kAddressDigits + kMessageDigits;
    static const std::size_t dayWidth = LineOf(0, "").size();
    if (line.size() < dayWidth + kLength) return std::nullopt;
    const auto day = ParseInteger<std::int64_t>(Trim(line.substr(0, dayWidth)));
    line.remove_prefix(dayWidth);
    line = line.substr(0, line.find(kBegun));
    const bool isNote = line.starts_with(kPrefix) && kKinds.find(line[kPrefix.size()]) != kKinds.npos &&
                        line.substr(kPrefix.size() + 1, kAddressDigits + kMessageDigits)
                                .find_first_not_of("0123456789abcdef") == line.npos &&
                        line.find_first_not_of(kRepeated, kLength) == line.npos;
    return isNote ? day : std::nullopt;
}

// Returns the notes that begin with this text. If the program does not know that the mail was stored, its
// Message-ID is the value, and otherwise nothing.
std::map<std::string, std::string> FindNotes(const IdList& list, const std::string& start) {
    std::map<std::string, std::string> notes;
    for (const std::string& line : list.StartingWith(start))
        if (const std::size_t end = line.find(kBegun); end == line.npos)
            notes[line].clear();
        else
            notes.try_emplace(line.substr(0, end), line.substr(end + 1));
    return notes;
}

bool Counts(std::int64_t day, std::int64_t today) {
    return day >= today - kDaysKept && day <= today + kDaysAhead;
}

}

bool IsNoteOfSentMail(std::string_view line, std::int64_t today) {
    const auto day = DayOf(line);
    return day && Counts(*day, today);
}

std::string NoteOfRepeatedMail(std::string_view uidl, std::int64_t today) {
    return LineOf(today,
                  std::string(kPrefix) + kRepeatedMail + Digest(uidl, kAddressDigits + kMessageDigits));
}

bool IsRepeatedMail(TUser& account, std::string_view uidl, std::chrono::sys_seconds date) {
    const bool isKept = IsLongId(uidl) || account.Get(AccountProperty::ExpectsRepeatedMail);
    if (uidl.empty() || !isKept) return false;
    const std::int64_t today = GetToday(account.Context().clock);
    std::int64_t first = today - kDaysKept;
    if (!IsLongId(uidl)) first = std::max(first, GetDay(date) - kDaysAhead);
    for (std::int64_t day = today + kDaysAhead; day >= first; --day)
        if (account.Retrieved().Contains(NoteOfRepeatedMail(uidl, day))) return true;
    return false;
}

SentByRules::SentByRules(TUser& account, std::string_view messageKey, const MailIds* outgoing,
                         Accounts others)
    : account_(account),
      message_(Digest(messageKey, kMessageDigits)),
      outgoing_(outgoing),
      others_(std::move(others)) {}

bool SentByRules::IsNotedElsewhere(const std::string& note, std::int64_t today) const {
    for (const Ref<TUser>& other : others_)
        for (std::int64_t day = today + kDaysAhead; day >= today - kDaysKept; --day)
            if (!other->Retrieved().StartingWith(LineOf(day, note)).empty()) return true;
    return false;
}

// Asks for each day, so that the time does not depend on the length of the list.
Result<std::size_t> SentByRules::CountEarlier(const std::string& note, std::int64_t today) {
    IdList& list = account_.Retrieved();
    std::size_t count = 0;
    for (std::int64_t day = today + kDaysAhead; day >= today - kDaysKept; --day)
        for (const auto& [sent, mailId] : FindNotes(list, LineOf(day, note))) {
            ++count;
            if (!outgoing_ || mailId.empty()) continue;
            lastNotes_ = {sent};
            const bool wasStored = outgoing_->contains(mailId);
            if (!wasStored) --count;
            if (const Status settled = wasStored ? OnStored() : TakeBack(); !settled) return settled.error();
        }
    return count;
}

Result<std::vector<SentByRules::Decision>> SentByRules::Note(
    Kind kind, const std::vector<std::string>& addresses, bool isRequested, const std::string& mailId,
    const std::set<std::string, LessAddress>& returners) {
    static std::mutex noting; // held from the reading of a list to its change
    const std::lock_guard lock(noting);
    IdList& list = account_.Retrieved();
    const std::int64_t today = GetToday(account_.Context().clock);
    // The first note of a day cleans the list. For a POP3 account, so does each check of mail.
    if (list.StartingWith(LineOf(today, std::string(kPrefix))).empty()) {
        const auto isKept = [today](const std::string& line) {
            const auto day = DayOf(line);
            return !day || Counts(*day, today);
        };
        if (const Status cleaned = list.Keep(isKept); !cleaned) return cleaned.error();
    }
    // Reading confirmations count as answers.
    const auto countAnswersToday = [&](const std::string& address) {
        return FindNotes(list, LineOf(today, NoteOf(Kind::Answer, address))).size() +
               FindNotes(list, LineOf(today, NoteOf(Kind::Confirmation, address))).size();
    };
    std::vector<Decision> decisions;
    std::map<std::string, Decision> decided; // by note
    std::vector<std::string> notes, begun;
    for (const std::string& text : addresses) {
        const std::string address = Digest(AddressKey(Trim(text)), kAddressDigits);
        const Kind own = returners.contains(text) ? Kind::Answer : kind;
        const bool isLimited = !isRequested && (own == Kind::Answer || own == Kind::Confirmation);
        const std::string note = NoteOf(own, address) + message_;
        if (const auto found = decided.find(note); found != decided.end()) {
            decisions.push_back(found->second);
            continue;
        }
        if (!counts_.contains(note)) {
            const Result<std::size_t> earlier = CountEarlier(note, today);
            if (!earlier) return earlier.error();
            counts_[note] = {*earlier, IsNotedElsewhere(note, today)};
        }
        Count& count = counts_[note];
        ++count.present;
        // The rules of one run may send the same mail several times.
        const bool wasSent =
            (!isRequested && (count.isNotedElsewhere || (!outgoing_ && count.earlier > 0))) ||
            (outgoing_ && count.present <= count.earlier);
        decisions.push_back(wasSent ? Decision::SentBefore
                            : isLimited && countAnswersToday(address) >= kMostAnswersADay
                                ? Decision::TooManyAnswers
                                : Decision::Send);
        decided[note] = decisions.back();
        if (decisions.back() != Decision::Send) continue;
        std::string& line = notes.emplace_back(LineOf(today, note));
        while (!FindNotes(list, line).empty()) line += kRepeated;
        begun.push_back(line + kBegun + mailId);
    }
    // If the list cannot be read or written, nothing may be sent.
    if (const Status noted = list.Add(begun); !noted) return noted.error();
    lastNotes_ = std::move(notes);
    return decisions;
}

// The notes that were written before the mail was stored remain, with its id.
bool SentByRules::WentTo(const std::string& address, const std::string& mailId) const {
    if (mailId.empty()) return false;
    const std::string digest = Digest(AddressKey(Trim(address)), kAddressDigits), end = kBegun + mailId;
    const std::int64_t today = GetToday(account_.Context().clock);
    for (std::int64_t day = today + kDaysAhead; day >= today - kDaysKept; --day)
        for (const Kind kind : {Kind::Answer, Kind::Forward, Kind::Redirection, Kind::New})
            for (const std::string& line :
                 account_.Retrieved().StartingWith(LineOf(day, NoteOf(kind, digest))))
                if (line.ends_with(end)) return true;
    return false;
}

Status SentByRules::OnStored() { return account_.Retrieved().Add(std::exchange(lastNotes_, {})); }

Status SentByRules::TakeBack() {
    const std::vector<std::string> notes = std::exchange(lastNotes_, {});
    if (notes.empty()) return {};
    return account_.Retrieved().Keep([&](const std::string& line) {
        return std::ranges::count(notes, line.substr(0, line.find(kBegun))) == 0;
    });
}

}
