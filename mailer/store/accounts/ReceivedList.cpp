#include "store/accounts/ReceivedList.h"

#include <algorithm>
#include <charconv>
#include <map>
#include <mutex>
#include <unordered_set>

#include "core/Ascii.h"
#include "core/LocalTime.h"
#include "core/Log.h"
#include "store/accounts/Account.h"
#include "store/accounts/ServerLists.h"

namespace mailer {

namespace {

constexpr std::size_t kDayWidth = 15; // Includes the space after the day.
constexpr char kDeleted = 'd', kCopy = 'c', kBrought = 'b', kUndeleted = 'u';
constexpr std::string_view kHeaderNote = "  h";

Status ChangeCounts(TUser& account, const std::vector<std::string>& ids, int change) {
    static std::mutex changing; // held from the reading of a list to its change
    const std::lock_guard lock(changing);
    const auto text = account.Retrieved().Text();
    if (!text) return text.error();
    if (text->empty()) return {};
    std::map<std::string_view, int> changes;
    for (const std::string& id : ids) changes[id] += change;
    // A large message that was fetched after its notice has a line without a day, too.
    std::map<std::string, ReceivedEntry> before;
    for (ReceivedEntry& entry : ParseReceivedLines(*text)) {
        if (!changes.contains(entry.uidl)) continue;
        ReceivedEntry& known = before.try_emplace(entry.uidl, entry).first->second;
        known.copies = std::max(known.copies, entry.copies);
        known.day = std::max(known.day, entry.day);
    }
    std::vector<std::string> lines;
    std::map<std::string, std::string, std::less<>> rewritten; // the only line of an id
    for (auto& [uidl, entry] : before) {
        const int copies = std::clamp(entry.copies + changes[uidl], 0, ReceivedEntry::kMostCopies);
        if (entry.copies == ReceivedEntry::kMostCopies || copies == entry.copies) continue;
        entry.isUndeleted = copies != 0 && (entry.isUndeleted || entry.copies == 0);
        entry.copies = copies;
        lines.push_back(LineOf(entry));
        // A deletion only adds a line, so that its cost does not depend on the length of the list.
        if (copies != 0) rewritten[uidl] = lines.back();
    }
    if (auto added = account.Retrieved().Add(lines); !added || rewritten.empty()) return added;
    return account.Retrieved().Keep([&](const std::string& line) {
        const auto found = line.size() > kDayWidth ? rewritten.find(std::string_view(line).substr(kDayWidth))
                                                   : rewritten.end();
        return found == rewritten.end() || found->second == line;
    });
}

}

std::vector<ReceivedEntry> ParseReceivedLines(std::string_view text, bool isArchived) {
    std::vector<ReceivedEntry> entries;
    entries.reserve(static_cast<std::size_t>(std::ranges::count(text, '\n')) + 1);
    std::unordered_set<std::string> deleted;
    while (!text.empty()) {
        std::string_view line = CutToken(text, '\n');
        if (line.ends_with('\r')) line.remove_suffix(1);
        if (line.size() <= kDayWidth) continue;
        std::string_view uidl = line.substr(kDayWidth);
        const bool isLeftOut = isArchived && uidl.starts_with(' ');
        if (isLeftOut) uidl.remove_prefix(1);
        if (uidl.empty() || uidl.starts_with(' ')) continue;
        ReceivedEntry& entry = entries.emplace_back();
        const std::string_view day = Trim(line.substr(0, kDayWidth));
        const char* const end = std::from_chars(day.data(), day.data() + day.size(), entry.day).ptr;
        const std::string_view letters = day.substr(static_cast<std::size_t>(end - day.data()));
        entry.uidl = uidl;
        entry.isLeftOut = isLeftOut;
        entry.copies = letters.starts_with(kDeleted) ? 0 : 1 + int(std::ranges::count(letters, kCopy));
        entry.isBrought = entry.copies == 0 && letters.ends_with(kBrought);
        entry.isUndeleted = entry.copies != 0 && letters.ends_with(kUndeleted);
        if (entry.copies == 0) deleted.insert(entry.uidl);
    }
    if (!deleted.empty())
        std::erase_if(entries, [&](const ReceivedEntry& entry) {
            return entry.copies != 0 && deleted.contains(entry.uidl);
        });
    return entries;
}

std::string LineOf(const ReceivedEntry& entry) {
    std::string day = std::to_string(entry.day);
    entry.copies == 0 ? day += kDeleted : day.append(static_cast<std::size_t>(entry.copies - 1), kCopy);
    if (entry.copies == 0 && entry.isBrought) day += kBrought;
    if (entry.copies != 0 && entry.isUndeleted) day += kUndeleted;
    day.insert(0, kDayWidth - 1 - std::min(kDayWidth - 1, day.size()), ' ');
    return day + (entry.isLeftOut ? "  " : " ") + entry.uidl;
}

std::string LineOf(const HeaderNote& note) {
    if (note.uidl.empty() || IsLongId(note.uidl)) return {};
    std::string id(kHeaderNote);
    id.append(note.digest).append(" ").append(note.uidl);
    return LineOf(ReceivedEntry{.uidl = std::move(id)});
}

std::optional<HeaderNote> ParseHeaderNote(std::string_view line) {
    line.remove_prefix(std::min(line.size(), kDayWidth));
    if (!line.starts_with(kHeaderNote)) return std::nullopt;
    line.remove_prefix(kHeaderNote.size());
    const std::string_view digest = CutToken(line, ' ');
    return HeaderNote{digest, line};
}

std::string_view GetIdOfLine(std::string_view line) {
    if (const auto note = ParseHeaderNote(line)) return note->uidl;
    line.remove_prefix(std::min(line.size(), kDayWidth));
    return line.starts_with(' ') ? std::string_view() : line;
}

std::int64_t GetDay(std::chrono::sys_seconds time) {
    return std::chrono::sys_days(ToLocal(time).date).time_since_epoch().count();
}

std::int64_t GetToday(const platform::Clock& clock) { return GetDay(clock.NowSeconds()); }

bool PresentIds::MayBelongTo(std::string_view id, std::chrono::sys_seconds received) {
    if (IsLongId(id)) return true;
    if (!days_) {
        days_.emplace();
        for (const ReceivedEntry& entry : ParseReceivedLines(account_.Retrieved().Text().ValueOr({})))
            if (!IsLongId(entry.uidl)) {
                std::int64_t& day = (*days_)[entry.uidl];
                day = std::max(day, entry.day);
            }
    }
    const auto found = days_->find(id);
    // The day may have been noted in another time zone.
    return found == days_->end() || found->second <= GetDay(received) + 1;
}

bool HasReceivedMail(TUser& account) {
    const std::string text = account.Retrieved().Text().ValueOr({});
    for (std::string_view rest = text; !rest.empty();)
        if (const std::string_view line = CutToken(rest, '\n');
            line.size() > kDayWidth && line[kDayWidth] != ' ')
            return true;
    return false;
}

void CountCopies(TUser& account, const std::vector<std::string>& ids, int change) {
    if (ids.empty() || change == 0) return;
    if (const Status counted = ChangeCounts(account, ids, change); !counted)
        LogError("Records", "received list: " + counted.error().text);
}

}
