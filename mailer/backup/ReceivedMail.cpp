#include "backup/ReceivedMail.h"

#include <algorithm>
#include <map>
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
    std::unordered_map<std::string, int> copies; // by server id; those in the Trash do not count
    bool isKnown = true;                         // False while a disk with a folder is missing.

    int CountCopies(const ReceivedEntry& entry) const {
        auto found = copies.find(entry.uidl);
        // Of a large message without a day, only the notice has been received.
        if (found == copies.end() && entry.day == 0)
            found = copies.find(entry.uidl + std::string(kNoticeSuffix));
        return found == copies.end() ? 0 : std::min(found->second, ReceivedEntry::kMostCopies);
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
        ForEachReceived(account, *folder, [&](std::string_view id) {
            here.copies[std::string(id)] += !IsTrash(folder->FolderNumber());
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

void ForEachReceived(const TUser& account, FolderHandle& folder,
                     const std::function<void(std::string_view id)>& visit) {
    (void)folder.OpenBase()->ForEach({}, [&](const MessageRow& row) {
        const std::string_view id = row.Text(MessageField::ServerId);
        const MessageRecord& record = row.Record();
        if (id.empty() || record.Is(MessageFlag::Damaged) ||
            !OwnsServerId(folder.FolderNumber(), record.number) ||
            !IsFromThisServer(account, id, TimeOf(record.received)))
            return true;
        IsOldNotice(row) ? visit(std::string(id).append(kNoticeSuffix)) : visit(id);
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
    for (auto& [uidl, report] : reports) {
        const ArchivedLists& lists = *report.lists;
        ReceivedEntry entry = std::move(report.entry);
        const bool isHere = here.copies.contains(uidl);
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
        // An account may delete messages from the server some days after they were first seen. A partner must
        // not choose that day. Without a day, they are never deleted because of their age.
        if (lists.origin != Origin::Own && entry.day != 0) entry.day = isHere ? today : 0;
        received.emplace(uidl, std::move(entry));
    }
    // What folders without lists have brought would otherwise be fetched once more, even if the user deletes
    // it before that.
    for (const auto& [id, copies] : here.copies)
        if (isCounting && copies > 0 && IsLongId(id) && !id.ends_with(kNoticeSuffix))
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
        if (entries.empty() || IsShared(shared, entries.front().uidl)) received.append(line) += "\r\n";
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
