#include "msglist/model/ViewHistory.h"

#include <algorithm>

namespace mailer {

void TMsgViewHistory::AddViewed(const TMailMessage& message) {
    const auto isSame = [&](const Ref<TMailMessage>& other) {
        // A server's message may come back under another number.
        const std::uint32_t uid = message.record.imapUid;
        return other->folder == message.folder &&
               (other->record.number == message.record.number || (uid != 0 && other->record.imapUid == uid));
    };
    if (const auto found = std::ranges::find_if(messages_, isSame); found != messages_.end()) {
        if (static_cast<std::size_t>(found - messages_.begin()) == position_) {
            *found = message.Clone();
            return;
        }
        messages_.erase(found);
    }
    messages_.push_back(message.Clone());
    if (messages_.size() > kMostMessages) messages_.erase(messages_.begin());
    position_ = messages_.size() - 1;
}

bool TMsgViewHistory::CanMove(int steps) const {
    const std::ptrdiff_t target = static_cast<std::ptrdiff_t>(position_) + steps;
    return target >= 0 && target < static_cast<std::ptrdiff_t>(messages_.size());
}

const TMailMessage* TMsgViewHistory::Move(int steps) {
    if (messages_.empty()) return nullptr;
    const std::ptrdiff_t last = static_cast<std::ptrdiff_t>(messages_.size()) - 1;
    position_ = static_cast<std::size_t>(
        std::clamp<std::ptrdiff_t>(static_cast<std::ptrdiff_t>(position_) + steps, 0, last));
    return Current();
}

}
