/*
 * Recognizes fetched messages that are already stored, by comparing their bytes. The constructor
 * picks the folders and rows to search, and Collect turns the fitting rows into small candidates,
 * which are then sorted by size. Take narrows these down by size and id hash before it reads any
 * stored text. The Inbox must stay first in `folders_`, because its account decides which folders
 * are foreign, and candidates refer to folders by index.
 */
#include "net/transfer/ForgottenMessages.h"

#include <algorithm>
#include <functional>
#include <set>

#include "core/Log.h"
#include "store/accounts/ServerLists.h"
#include "store/folders/ServerIds.h"

namespace mailer {

namespace {

constexpr int kRecentMessages = 5000;

std::uint32_t HashOf(std::string_view uidl) {
    const std::string_view id = net::UnqualifiedId(uidl);
    // The lowest bit is set so that no real id hashes to 0, which stands for a missing one. Ids
    // that collide do no harm, since Take compares the bytes as well.
    return id.empty() ? 0 : static_cast<std::uint32_t>(std::hash<std::string_view>()(id)) | 1;
}

// Expects both texts to have the same size, which Take has checked. A failed read counts as a
// difference, so the message is then not taken for a known one. 600000 bytes are compared in
// blocks of 262144, 262144 and 75712.
bool IsSame(const StoredBody& body, const ByteFile& raw) {
    constexpr std::uint64_t kBlock = 256 * 1024;
    for (std::uint64_t at = 0; at < body.size; at += kBlock) {
        const auto size = static_cast<std::size_t>(std::min(kBlock, body.size - at));
        const auto here = body.file->ReadExactly(body.offset + at, size), there = raw.ReadExactly(at, size);
        if (!here || !there || *here != *there) return false;
    }
    return true;
}

}

ForgottenMessages::ForgottenMessages(Ref<FolderHandle> inbox, const net::TPopMsgList& list,
                                     const std::vector<Ref<FolderHandle>>& others)
    : searchesAll_(!others.empty()) {
    std::set<std::string_view> wanted;
    int withoutId = 0; // Every check fetches these again, because they stay on the server.
    for (const net::TPopMsgRecord& record : list.records) {
        if (!record.Has(net::TPopMsgRecord::Retrieve)) continue;
        if (!record.uidl.empty())
            wanted.insert(net::UnqualifiedId(record.uidl));
        else if (!record.Has(net::TPopMsgRecord::Delete))
            ++withoutId;
    }
    if (wanted.empty() && withoutId == 0) return;
    const auto isWanted = [&](std::string_view uidl) { return wanted.contains(uidl); };
    folders_.push_back(inbox);
    if (others.empty()) {
        // After a restore without the history, everything on the server is fetched again.
        const int count = kRecentMessages + static_cast<int>(wanted.size()) + withoutId;
        // With 12000 messages in the Inbox, 40 wanted ids and 10 messages without one, `count` is
        // 5050 and the walk starts at row 6950. If the Inbox is smaller, or cannot be counted, it
        // starts at row 0.
        Collect({.first = std::max(0, inbox->OpenBase()->Count().ValueOr(0) - count)}, isWanted);
    } else {
        Collect(RowSelection::All(), isWanted);
    }
    for (const Ref<FolderHandle>& folder : others) {
        if (folder == inbox || folder->IsOutbox()) continue;
        folders_.push_back(folder);
        Collect(RowSelection::All(), isWanted);
    }
    // Take needs the order by size for its binary search. Within a size, false sorts before true,
    // so a live copy is preferred to a deleted one.
    std::ranges::sort(candidates_, {},
                      [](const Candidate& each) { return std::pair(each.size, each.isDeleted); });
}

void ForgottenMessages::Collect(const RowSelection& selection,
                                const std::function<bool(std::string_view uidl)>& isWanted) {
    FolderHandle& folder = *folders_.back();
    const TUser& account = folder.Account();
    const bool isForeign = &account != &folders_.front()->Account();
    const bool fetches = !account.IsRoot() && account.GetProtocol() == MailProtocol::Pop3;
    const Status walked = folder.OpenBase()->ForEach(selection, [&](const MessageRow& row) {
        const MessageRecord& record = row.Record();
        if (!record.Complete()) return true;
        std::string_view uidl;
        // If the id is not the account's own, or a foreign account does not fetch by POP3, `uidl`
        // stays empty and the copy can match by its bytes alone.
        if ((!isForeign || fetches) && OwnsServerId(folder.FolderNumber(), record.number))
            uidl = net::UnqualifiedId(row.Text(MessageField::ServerId));
        // Another account of the same mailbox has fetched this copy for itself. It may go with that account.
        if (isForeign && !uidl.empty()) return true;
        if (searchesAll_ && !IsLongId(uidl)) uidl = {};
        // A message with an id that is not about to be fetched is left out, even if its text is
        // the same.
        if (uidl.empty() || isWanted(uidl))
            candidates_.push_back({record.size, HashOf(uidl), static_cast<std::uint32_t>(folders_.size() - 1),
                                   record.number, !record.Live() || IsInTrash(folder.FolderNumber())});
        return true;
    });
    // What was collected before the failure remains usable.
    if (!walked) LogError("POP", walked.error().text);
}

ForgottenMessages::Found ForgottenMessages::Take(std::string_view uidl, const ByteFile& raw,
                                                 bool mayBeElsewhere) {
    const auto size = raw.Size();
    if (candidates_.empty() || !size) return {};
    const auto [first, last] = std::ranges::equal_range(candidates_, *size, {}, &Candidate::size);
    // Candidates with the same id come first, then those without any. If `uidl` is empty, both
    // rounds look for 0.
    for (const std::uint32_t id : {HashOf(uidl), std::uint32_t{0}})
        for (Candidate& each : std::ranges::subrange(first, last)) {
            if (each.id != id || each.number == 0) continue;
            const Ref<FolderHandle>& folder = folders_[each.folder];
            if (!mayBeElsewhere && &folder->Account() != &folders_.front()->Account()) continue;
            FolderBase base = folder->OpenBase();
            const auto body = base->FindBody(each.number, TUnixMsgBase::Need::Unverified);
            // IsSame reads only as many bytes as the body has, so without the size check a shorter
            // body could match the beginning of the message.
            if (!body || body->size != *size || !IsSame(*body, raw)) continue;
            // Setting the number to 0 marks the candidate as used without disturbing the sorted
            // order, so a second identical message needs a copy of its own.
            return {folder, std::exchange(each.number, 0), each.isDeleted};
        }
    return {};
}

}
