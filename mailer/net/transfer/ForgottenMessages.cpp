#include "net/transfer/ForgottenMessages.h"

namespace mailer {

namespace {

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

MessageNumber ForgottenMessages::Take(FolderHandle& folder, const ByteFile& raw) {
    const auto size = raw.Size();
    if (bySize_.empty() || !size) return 0;
    const auto [first, last] = bySize_.equal_range(*size);
    for (auto each = first; each != last; ++each) {
        const auto body = folder.OpenBase()->FindBody(each->second);
        if (!body || body->size != *size || !IsSame(*body, raw)) continue;
        const MessageNumber number = each->second;
        bySize_.erase(each);
        return number;
    }
    return 0;
}

}
