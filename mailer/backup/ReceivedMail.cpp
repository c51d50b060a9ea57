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

Result<MailHere> FindMailHere(const TUser& account, const std::vector<Ref<FolderHandle>>& folders) {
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
    const auto here = FindMailHere(account, folders);
    if (!here) return here.error();
    const std::int64_t lastUnmarked = GetLastUnmarkedDay(account);
    const std::chrono::sys_days today(ToLocal(account.Context().clock.NowSeconds()).date);

    // The newest archive that names a message tells whether the user has deleted it or taken it back.
    std::map<std::string, std::pair<const ArchivedLists*, ReceivedEntry>, std::less<>> brought;
    std::vector<std::string> deletions;
    for (const ArchivedLists& lists : archived | std::views::reverse) {
        for (auto& [uidl, entry] : EntriesOf(lists.received))
            brought.try_emplace(uidl, &lists, std::move(entry));
        if (lists.origin == Origin::Own)
            for (const std::string_view line : SplitLines(lists.deletions)) deletions.emplace_back(line);
    }

    std::map<std::string, ReceivedEntry, std::less<>> received;
    // Adds the entry if it counts. `isTrusted` is set if it counts although no folder has the message.
    const auto add = [&](ReceivedEntry entry, bool isTrusted) {
        const auto found = here->copies.find(entry.uidl);
        const bool isHere = found != here->copies.end();
        if (!isHere && !isTrusted && entry.copies != 0) return;
        entry.copies = isHere ? std::min(found->second, ReceivedEntry::kMostCopies) : 0;
        received.try_emplace(entry.uidl, std::move(entry));
    };
    for (auto& [uidl, entry] : EntriesOf(*text)) {
        // What one archive has told holds until the next one. That may not name mail which was taken back
        // into a folder that is left out.
        const auto newer = brought.find(uidl);
        const bool isTakenBack = entry.isBrought && !archived.empty() &&
                                 (newer == brought.end() || newer->second.second.copies != 0);
        if (!here->isKnown && !here->copies.contains(uidl))
            received.try_emplace(uidl, entry);
        else if (!isTakenBack || here->copies.contains(uidl))
            add(entry, entry.day <= lastUnmarked);
    }
    for (auto& [uidl, from] : brought) {
        auto& [lists, entry] = from;
        // An account may delete messages from the server some days after they were first seen. A partner must
        // not choose that day. Without a day, they are never deleted because of their age.
        if (lists->origin != Origin::Own && entry.day != 0)
            entry.day = here->copies.contains(uidl) ? today.time_since_epoch().count() : 0;
        entry.isBrought = true;
        add(entry, lists->isWhole && entry.day <= lists->lastUnmarkedDay);
    }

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

}
