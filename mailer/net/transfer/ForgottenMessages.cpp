#include "net/transfer/ForgottenMessages.h"

#include <set>

#include "core/Log.h"

namespace mailer {

namespace {

constexpr int kRecentMessages = 5000;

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

ForgottenMessages::ForgottenMessages(Ref<FolderHandle> folder, const net::TPopMsgList& list)
    : folder_(std::move(folder)) {
    std::set<std::string_view> wanted;
    for (const net::TPopMsgRecord& record : list.records)
        if (record.Has(net::TPopMsgRecord::Retrieve) && !record.uidl.empty())
            wanted.insert(net::UnqualifiedId(record.uidl));
    if (wanted.empty()) return;
    FolderBase base = folder_->OpenBase();
    RowSelection recent = RowSelection::All();
    // After a restore without the history, everything on the server is fetched again.
    const int count = kRecentMessages + static_cast<int>(wanted.size());
    recent.first = std::max(0, base->Count().ValueOr(0) - count);
    const Status walked = base->ForEach(recent, [&](const MessageRow& row) {
        const std::string_view uidl = net::UnqualifiedId(row.Text(MessageField::ServerId));
        const MessageRecord& record = row.Record();
        if (record.Live() && record.Complete() && (uidl.empty() || wanted.contains(uidl)))
            candidates_.emplace(std::pair(uidl, record.size), record.number);
        return true;
    });
    if (!walked) LogError("POP", walked.error().text);
}

MessageNumber ForgottenMessages::Take(std::string_view uidl, const ByteFile& raw) {
    const auto size = raw.Size();
    if (candidates_.empty() || !size) return 0;
    for (const std::string_view id : {net::UnqualifiedId(uidl), std::string_view()}) {
        const auto [first, last] = candidates_.equal_range({std::string(id), *size});
        for (auto each = first; each != last; ++each) {
            const auto body = folder_->OpenBase()->FindBody(each->second);
            if (!body || body->size != *size || !IsSame(*body, raw)) continue;
            return candidates_.extract(each).mapped();
        }
    }
    return 0;
}

}
