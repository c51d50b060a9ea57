#include "backup/ReceivedMail.h"

#include <algorithm>
#include <map>
#include <optional>
#include <ranges>
#include <set>
#include <unordered_map>

#include "core/Product.h"
#include "net/pop3/MessageList.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/SentByRules.h"
#include "store/folders/ServerIds.h"
#include "store/msgbase/ExpectedBases.h"

namespace mailer::backup {
namespace {

struct MailHere {
    struct Copy {
        std::int64_t day = 0; // on which it was received
        bool isInTrash = false;
    };
    std::unordered_map<std::string, int> copies; // by long id; those in the Trash do not count
    std::unordered_map<std::string, std::vector<Copy>> numbered; // by short id
    bool isKnown = true; // False while a disk with a folder is missing.

    void Add(std::string_view id, const Copy& copy) {
        if (IsLongId(id))
            copies[std::string(id)] += !copy.isInTrash;
        else
            numbered[std::string(id)].push_back(copy);
    }
    // Returns nothing if the message is not here, and 0 if it is in the Trash.
    std::optional<int> Find(const std::string& id, std::int64_t firstSeen) const {
        if (const auto found = copies.find(id); found != copies.end())
            return std::min(found->second, ReceivedEntry::kMostCopies);
        const auto found = numbered.find(id);
        if (found == numbered.end()) return std::nullopt;
        // What was received earlier had the id before this message.
        std::optional<int> count;
        for (const Copy& copy : found->second)
            if (copy.day >= firstSeen)
                count = std::min(count.value_or(0) + !copy.isInTrash, ReceivedEntry::kMostCopies);
        return count;
    }
    int CountCopies(const ReceivedEntry& entry) const {
        auto found = Find(entry.uidl, entry.day);
        // Of a large message without a day, only the notice has been received.
        if (!found && entry.day == 0) found = Find(entry.uidl + std::string(kNoticeSuffix), 0);
        return found.value_or(0);
    }
};

// A large message that was fetched after its notice has two lines. Then the one with a day counts.
std::map<std::string, ReceivedEntry> EntriesOf(std::string_view text, bool isArchived) {
    std::map<std::string, ReceivedEntry> entries;
    for (ReceivedEntry& entry : ParseReceivedLines(text, isArchived)) {
        ReceivedEntry& known = entries.try_emplace(entry.uidl, entry).first->second;
        if (entry.day > known.day) known = std::move(entry);
    }
    return entries;
}

// What the archives report about a message.
struct Report {
    const ArchivedLists* lists = nullptr;
    ReceivedEntry entry;

    // Returns whether the user has deleted or undeleted the message. Otherwise the list only names it, which
    // says nothing about what was done on other computers.
    bool IsDecision() const { return entry.copies == 0 || entry.isUndeleted; }
};

// Returns the newest decision about each message, or the newest line if there is none.
std::map<std::string, Report> FindReports(const std::vector<ArchivedLists>& archived) {
    std::map<std::string, Report> reports;
    for (const ArchivedLists& lists : archived | std::views::reverse)
        for (auto& [uidl, entry] : EntriesOf(lists.received, true)) {
            const Report older{&lists, std::move(entry)};
            const auto [known, isNew] = reports.try_emplace(uidl, older);
            if (!isNew && !known->second.IsDecision() && older.IsDecision()) known->second = older;
        }
    return reports;
}

MailHere FindMailHere(const TUser& account, const std::vector<Ref<FolderHandle>>& folders) {
    MailHere here;
    for (const Ref<FolderHandle>& folder : folders) {
        if (folder->IsServerFolder() || folder->IsOutbox() || !folder->HasBase()) continue;
        if (!CheckExpectedBase(folder->BaseFile())) {
            here.isKnown = false;
            continue;
        }
        const bool isInTrash = IsTrash(folder->FolderNumber());
        ForEachReceived(account, *folder, [&](std::string_view id, std::chrono::sys_seconds received) {
            here.Add(id, {GetDay(received), isInTrash});
        });
    }
    return here;
}

// Earlier versions gave the notice of a large message the same id as the message, which may never have been
// fetched. A notice comes from the program itself and has no Message-ID.
bool IsOldNotice(const MessageRow& row) {
    return row.Text(MessageField::MessageId).empty() &&
           row.Text(MessageField::RawSenderName).starts_with(std::string(kProductName) + " (v") &&
           !row.Text(MessageField::ServerId).ends_with(kNoticeSuffix);
}

}

void ForEachReceived(const TUser& account, FolderHandle& folder, const ReceivedVisitor& visit) {
    (void)folder.OpenBase()->ForEach({}, [&](const MessageRow& row) {
        const std::string_view id = row.Text(MessageField::ServerId);
        const MessageRecord& record = row.Record();
        const std::chrono::sys_seconds received = TimeOf(record.received);
        if (id.empty() || record.Is(MessageFlag::Damaged) ||
            !OwnsServerId(folder.FolderNumber(), record.number) || !IsFromThisServer(account, id, received))
            return true;
        IsOldNotice(row) ? visit(std::string(id).append(kNoticeSuffix), received) : visit(id, received);
        return true;
    });
}

Status SettleReceivedMail(TUser& account, const std::vector<Ref<FolderHandle>>& folders,
                          const std::vector<ArchivedLists>& archived, Settling settling) {
    const auto text = account.Retrieved().Text();
    if (!text) return text.error();
    const bool looksForLosses = settling == Settling::LookForLosses;
    const bool isCounting = settling != Settling::BeforeFolders;
    const MailHere here = FindMailHere(account, folders);
    const std::int64_t lastUnmarked = GetLastUnmarkedDay(account);
    const std::int64_t today = GetToday(account.Context().clock);

    std::map<std::string, Report> reports = FindReports(archived);
    std::map<std::string, ReceivedEntry, std::less<>> received;
    std::set<std::string> lines;
    const auto fetchAgain = [&](const ReceivedEntry& entry) {
        if (isCounting && entry.day != 0) lines.insert(NoteOfRepeatedMail(entry.uidl, today));
    };
    for (auto& [uidl, entry] : EntriesOf(*text, false)) {
        if (const auto report = reports.find(uidl); report != reports.end()) {
            // Only what an archive or a partner has reported can be changed by another one.
            if (entry.isBrought && report->second.entry.isUndeleted) continue;
            reports.erase(report);
        }
        const int copies = here.CountCopies(entry);
        const bool mayBeLost =
            looksForLosses && here.isKnown && entry.copies != 0 && entry.day > lastUnmarked;
        if (copies == 0 && mayBeLost) {
            fetchAgain(entry);
            continue;
        }
        // Some copies may be in common folders or other accounts.
        if (copies > 0 && isCounting) entry.copies = looksForLosses ? copies : std::max(copies, entry.copies);
        received.emplace(uidl, std::move(entry));
    }
    const auto takeHeaderNotes = [&](std::string_view list, const auto& isWanted) {
        for (const std::string_view line : SplitLines(list))
            if (const auto note = ParseHeaderNote(line); note && isWanted(note->uidl)) lines.emplace(line);
    };
    takeHeaderNotes(*text, [&](std::string_view uidl) { return received.contains(uidl); });
    std::map<std::string, const ArchivedLists*, std::less<>> deletedIn; // by id
    for (auto& [uidl, report] : reports) {
        const ArchivedLists& lists = *report.lists;
        ReceivedEntry entry = std::move(report.entry);
        const bool isHere = here.Find(uidl, entry.day).has_value();
        if (isHere && !isCounting) continue;
        // Another computer has received only the notice of a large message. That may have come along, but an
        // account without a size limit fetches the message.
        if (!isHere && entry.day == 0 && entry.copies != 0 && !account.Get(AccountProperty::LimitMessageSize))
            continue;
        // An earlier version notes no deletion, but has put the message into the Trash.
        const bool wasDeleted =
            entry.copies == 0 || (entry.day <= lists.lastUnmarkedDay && (lists.isWhole || isHere));
        entry.copies = here.CountCopies(entry);
        if (entry.copies == 0 && !wasDeleted) {
            if (lists.origin == Origin::Own) fetchAgain(entry);
            continue;
        }
        entry.isBrought = true;
        entry.isLeftOut = false;
        if (lists.origin != Origin::Own && !IsLongId(uidl)) {
            // The server may have given the id to new mail since the partner's last check. The day shows that
            // before the message is deleted there.
            if (!isHere) continue;
            entry.day = std::min(entry.day, today);
        } else if (lists.origin != Origin::Own && entry.day != 0) {
            // An account may delete messages from the server some days after they were first seen. A partner
            // must not choose that day. Without a day, they are never deleted because of their age.
            entry.day = isHere ? today : 0;
        }
        if (lists.origin == Origin::Own && entry.copies == 0) deletedIn[uidl] = &lists;
        received.emplace(uidl, std::move(entry));
    }
    // A message that is here is compared itself, because the archived note may be about another one.
    for (const ArchivedLists& lists : archived)
        takeHeaderNotes(lists.received, [&](std::string_view uidl) {
            const auto found = deletedIn.find(uidl);
            return found != deletedIn.end() && found->second == &lists;
        });
    // What folders without lists have brought would otherwise be fetched once more, even if the user deletes
    // it before that.
    for (const auto& [id, copies] : here.copies)
        if (isCounting && copies > 0 && !id.ends_with(kNoticeSuffix))
            received.try_emplace(id, ReceivedEntry{today, id, std::min(copies, ReceivedEntry::kMostCopies)});
    std::vector<std::string> deletions;
    for (const ArchivedLists& lists : archived | std::views::reverse)
        if (lists.origin == Origin::Own)
            for (const std::string_view line : SplitLines(lists.deletions)) deletions.emplace_back(line);

    // The new lines come first: if the program is killed in between, nothing is lost.
    for (const auto& [uidl, entry] : received) lines.insert(LineOf(entry));
    Status done = account.Retrieved().Add({lines.begin(), lines.end()});
    if (done)
        done = account.Retrieved().Keep(
            [&](const std::string& line) { return lines.contains(line) || IsNoteOfSentMail(line, today); });
    // A deletion that the server has not confirmed keeps its message from being stored again.
    const auto counts = [&](const std::string& line) {
        return received.contains(net::RetrievalHistory::UidlOfDeletion(line));
    };
    std::erase_if(deletions, [&](const std::string& line) { return !counts(line); });
    if (done) done = account.DeleteFromServer().Keep(counts);
    if (done) done = account.DeleteFromServer().Add(deletions);
    if (done && looksForLosses && here.isKnown) account.Set(AccountProperty::MayHaveLostMail, false);
    return done;
}

void DropForeignIds(ArchivedLists& archived, SharedIds shared) {
    if (shared == SharedIds::All) return;
    std::string received, deletions;
    for (const std::string_view line : SplitLines(archived.received)) {
        const std::vector<ReceivedEntry> entries = ParseReceivedLines(line, true);
        const auto note = ParseHeaderNote(line);
        if (note ? IsShared(shared, note->uidl) : entries.empty() || IsShared(shared, entries.front().uidl))
            received.append(line) += "\r\n";
    }
    for (const std::string_view line : SplitLines(archived.deletions))
        if (IsShared(shared, net::RetrievalHistory::UidlOfDeletion(line))) deletions.append(line) += "\r\n";
    archived.received = std::move(received);
    archived.deletions = std::move(deletions);
}

Status KeepNotesOfSentMail(TUser& account, const ArchivedLists& archived) {
    std::vector<std::string> notes;
    const std::int64_t today = GetToday(account.Context().clock);
    for (const std::string_view line : SplitLines(archived.received))
        if (IsNoteOfSentMail(line, today)) notes.emplace_back(line);
    return notes.empty() ? Status() : account.Retrieved().Add(notes);
}

}
