#include "backup/ReceivedMail.h"

#include <algorithm>
#include <map>
#include <ranges>
#include <set>
#include <unordered_map>

#include "core/LocalTime.h"
#include "net/pop3/MessageList.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"
#include "store/folders/ServerIds.h"
#include "store/msgbase/ExpectedBases.h"

namespace mailer::backup {
namespace {

struct MailHere {
    std::unordered_map<std::string, int> copies; // by server id; those in the Trash do not count
    bool isKnown = true;                         // False while a disk with a folder is missing.

    int CountCopies(const std::string& id) const {
        const auto found = copies.find(id);
        return found == copies.end() ? 0 : std::min(found->second, ReceivedEntry::kMostCopies);
    }
};

// The notice of a large message and the message itself have a line each. Then the one with a day counts.
std::map<std::string, ReceivedEntry> EntriesOf(std::string_view text) {
    std::map<std::string, ReceivedEntry> entries;
    for (ReceivedEntry& entry : ParseReceivedLines(text)) {
        ReceivedEntry& known = entries.try_emplace(entry.uidl, entry).first->second;
        if (entry.day > known.day) known = std::move(entry);
    }
    return entries;
}

// The newest archive names all that was deleted. What is only deleted in an earlier one was taken back since,
// into a folder that was left out.
std::map<std::string, std::pair<const ArchivedLists*, ReceivedEntry>> FindNewestEntries(
    const std::vector<ArchivedLists>& archived) {
    std::map<std::string, std::pair<const ArchivedLists*, ReceivedEntry>> newest;
    for (const ArchivedLists& lists : archived | std::views::reverse)
        for (auto& [uidl, entry] : EntriesOf(lists.received)) {
            entry.isBrought = true;
            if (entry.copies != 0 || &lists == &archived.back())
                newest.try_emplace(uidl, &lists, std::move(entry));
        }
    return newest;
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

}

void ForEachReceived(const TUser& account, FolderHandle& folder,
                     const std::function<void(std::string_view id)>& visit) {
    (void)folder.OpenBase()->ForEach({}, [&](const MessageRow& row) {
        const std::string_view id = row.Text(MessageField::ServerId);
        const MessageRecord& record = row.Record();
        if (!id.empty() && !record.Is(MessageFlag::Damaged) &&
            OwnsServerId(folder.FolderNumber(), record.number) &&
            IsFromThisServer(account, TimeOf(record.received)))
            visit(id);
        return true;
    });
}

Status SettleReceivedMail(TUser& account, const std::vector<Ref<FolderHandle>>& folders,
                          const std::vector<ArchivedLists>& archived) {
    const auto text = account.Retrieved().Text();
    if (!text) return text.error();
    const MailHere here = FindMailHere(account, folders);
    const std::int64_t lastUnmarked = GetLastUnmarkedDay(account);
    const std::chrono::sys_days today(ToLocal(account.Context().clock.NowSeconds()).date);

    const auto brought = FindNewestEntries(archived);
    std::map<std::string, ReceivedEntry, std::less<>> received;
    // Adds the entry if it counts. `wasDeleted` is set if a message that no folder has must have been
    // deleted.
    const auto add = [&](ReceivedEntry entry, bool wasDeleted) {
        const int copies = here.CountCopies(entry.uidl);
        if (copies == 0 && entry.copies != 0 && !wasDeleted) return false;
        entry.copies = copies;
        return received.try_emplace(entry.uidl, std::move(entry)).second;
    };
    std::set<std::string> lost; // Copies were here that the user has not deleted.
    for (auto& [uidl, entry] : EntriesOf(*text)) {
        // What one archive has told holds until the next one. That may not name mail which was taken back
        // into a folder that is left out.
        const auto newer = brought.find(uidl);
        const bool isTakenBack = entry.isBrought && !archived.empty() &&
                                 (newer == brought.end() || newer->second.second.copies != 0);
        if (!here.isKnown && !here.copies.contains(uidl))
            received.try_emplace(uidl, entry);
        else if ((!isTakenBack || here.CountCopies(uidl) > 0) && !add(entry, entry.day <= lastUnmarked))
            lost.insert(uidl);
    }
    for (const auto& [uidl, from] : brought) {
        auto [lists, entry] = from;
        if (lost.contains(uidl)) continue;
        // An account may delete messages from the server some days after they were first seen. A partner must
        // not choose that day. Without a day, they are never deleted because of their age.
        if (lists->origin != Origin::Own && entry.day != 0)
            entry.day = here.copies.contains(uidl) ? today.time_since_epoch().count() : 0;
        // An earlier version notes no deletion, but has put the message into the Trash.
        const bool isUnmarked = entry.day <= lists->lastUnmarkedDay;
        add(entry, isUnmarked && (lists->isWhole || here.copies.contains(uidl)));
    }
    std::vector<std::string> deletions;
    for (const ArchivedLists& lists : archived | std::views::reverse)
        if (lists.origin == Origin::Own)
            for (const std::string_view line : SplitLines(lists.deletions)) deletions.emplace_back(line);

    // The new lines come first: if the program is killed in between, nothing is lost.
    std::set<std::string> lines;
    for (const auto& [uidl, entry] : received) lines.insert(LineOf(entry));
    Status done = account.Retrieved().Add({lines.begin(), lines.end()});
    if (done) done = account.Retrieved().Keep([&](const std::string& line) { return lines.contains(line); });
    // A deletion that the server has not confirmed keeps its message from being stored again.
    const auto counts = [&](const std::string& line) {
        return received.contains(net::RetrievalHistory::UidlOfDeletion(line));
    };
    std::erase_if(deletions, [&](const std::string& line) { return !counts(line); });
    if (done) done = account.DeleteFromServer().Keep(counts);
    return done ? account.DeleteFromServer().Add(deletions) : done;
}

Status NoteDeletedMail(TUser& account, const std::vector<Ref<FolderHandle>>& folders,
                       const ArchivedLists& newest) {
    const auto text = account.Retrieved().Text();
    if (!text) return text.error();
    const auto known = EntriesOf(*text);
    auto deleted = EntriesOf(newest.received);
    std::erase_if(deleted,
                  [&](const auto& each) { return each.second.copies != 0 || known.contains(each.first); });
    if (deleted.empty()) return {};
    const MailHere here = FindMailHere(account, folders);
    std::vector<std::string> lines;
    for (auto& [uidl, entry] : deleted) {
        if (!here.isKnown || here.CountCopies(uidl) > 0) continue;
        if (newest.origin != Origin::Own) entry.day = 0;
        entry.isBrought = true;
        lines.push_back(LineOf(entry));
    }
    // To an account without this day, any list is that of an earlier version.
    (void)GetLastUnmarkedDay(account);
    const Status saved = account.SaveSettings();
    return saved ? account.Retrieved().Add(lines) : saved;
}

}
