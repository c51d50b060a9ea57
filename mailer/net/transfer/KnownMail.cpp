/*
 * Finds out whether a server offers a mailbox whose mail this account has already stored. Find
 * walks the account's folders and gathers the copies by server id. IsOnServer uses the ids only to
 * choose which messages to compare, and lets the headers decide. One matching header is enough for
 * a yes.
 */
#include "net/transfer/KnownMail.h"

#include <algorithm>

#include "net/transfer/DeletionDigest.h"
#include "store/accounts/ReceivedList.h"
#include "store/accounts/ServerLists.h"
#include "store/folders/ServerIds.h"

namespace mailer {

namespace {

// So many headers are compared to find out whether a new server has the same mailbox.
constexpr std::size_t kMostCompared = 20;

}

std::string KnownMail::Copy::ReadHeader() const {
    FolderBase base = folder->OpenBase();
    const auto body = base->FindBody(number, TUnixMsgBase::Need::Unverified);
    // Empty also stands for a failed read. IsOnServer takes that as no match.
    if (!body) return {};
    const auto size = static_cast<std::size_t>(std::min(body->size, kMaxDigestedHeader));
    return body->file->ReadExactly(body->offset, size).ValueOr({});
}

KnownMail::Copies KnownMail::Find(const RowSelection& selection,
                                  const std::function<bool(std::string_view id)>& isWanted) const {
    Copies copies;
    for (const Ref<FolderHandle>& folder : folders_) {
        // Only folders of this very account count; server folders and the outbox are passed over.
        if (&folder->Account() != &account_ || folder->IsServerFolder() || folder->IsOutbox()) continue;
        const Status walked = folder->OpenBase()->ForEach(selection, [&](const MessageRow& row) {
            const std::string_view id = row.Text(MessageField::ServerId);
            const MessageRecord& record = row.Record();
            const std::chrono::sys_seconds received = TimeOf(record.received);
            if (isWanted(id) && record.Complete() && OwnsServerId(folder->FolderNumber(), record.number) &&
                IsFromThisServer(account_, id, received))
                copies.emplace(id, Copy{folder, record.number, GetDay(received),
                                        !record.Live() || IsInTrash(folder->FolderNumber())});
            return true;
        });
        // The other folders are still searched, so the result may be incomplete after a warning.
        if (!walked) log_.OnLogLine(LogLevel::Warning, walked.error().text);
    }
    return copies;
}

Result<bool> KnownMail::IsOnServer(net::TPopSession& session) const {
    const Copies here = Find({}, [](std::string_view id) { return IsLongId(id); });
    // Without a stored long id there is nothing to compare, and the server need not be asked.
    if (here.empty()) return false;
    net::TPopMsgList list;
    if (auto read = session.ReadList(list, account_.Get(AccountProperty::PreviewLines),
                                     net::TPopSession::Sizes::Later);
        !read)
        return read.error();
    std::vector<std::size_t> compared; // The newest ones.
    // Runs from the end of the list: with 50 records, `i` goes from 49 down to 0, or stops once 20
    // known ids are found. An empty list ends it at once.
    for (std::size_t i = list.records.size(); i-- > 0 && compared.size() < kMostCompared;)
        if (here.contains(list.records[i].uidl)) compared.push_back(i);
    if (compared.empty()) return false;
    if (auto read = session.ReadHeaders(list, compared, 0); !read) return read.error();
    return std::ranges::any_of(compared, [&](std::size_t i) {
        const net::TPopMsgRecord& record = list.records[i];
        // A header that did not arrive proves nothing either way, so the message is not counted as
        // a match.
        if (record.isHeaderRefused || record.header.empty()) return false;
        // Several stored copies can share an id, and each is tried until one fits.
        const auto [first, last] = here.equal_range(record.uidl);
        return std::any_of(first, last, [&](const auto& each) {
            const std::string header = each.second.ReadHeader();
            return !header.empty() && net::MakeUidl(header) == net::MakeUidl(record.header);
        });
    });
}

}
