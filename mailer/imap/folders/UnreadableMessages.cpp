#include "imap/folders/UnreadableMessages.h"

#include <utility>

#include "core/Log.h"
#include "core/Texts.h"
#include "imap/folders/TextNames.h"

namespace mailer::imap {

namespace {

constexpr int kHangUpLimit = 2;
constexpr std::chrono::minutes kPutOffFor(10);

}

void UnreadableMessages::NoteHangUp(Uid uid) {
    std::unique_lock lock(mutex_);
    if (++hangUps_[uid] != kHangUpLimit || uid == kComparison || std::exchange(hasNotified_, true)) return;
    lock.unlock();
    TellUser(FormatText(NamedText::ImapUnreadableMessage, folder_.DisplayName()));
}

void UnreadableMessages::NotePutOff(Uid uid) {
    std::unique_lock lock(mutex_);
    putOff_[uid] = Now();
    if (std::exchange(hasNotified_, true)) return;
    lock.unlock();
    TellUser(FormatText(NamedText::ImapUnreadableMessage, folder_.DisplayName()));
}

platform::SteadyTime UnreadableMessages::Now() const { return folder_.Account().Context().clock.Steady(); }

void UnreadableMessages::NoteOmitted(std::span<const Uid> uids) {
    if (uids.empty()) return;
    std::unique_lock lock(mutex_);
    for (const Uid uid : uids) hangUps_[uid] = kHangUpLimit;
    hasNotified_ = true;
    lock.unlock();
    TellUser(FormatText(NamedText::ImapMessagesOmitted, uids.size(), folder_.DisplayName()));
}

bool UnreadableMessages::Contains(Uid uid) const {
    const std::lock_guard lock(mutex_);
    if (const auto putOff = putOff_.find(uid); putOff != putOff_.end() && Now() < putOff->second + kPutOffFor)
        return true;
    const auto found = hangUps_.find(uid);
    return found != hangUps_.end() && found->second >= kHangUpLimit;
}

void UnreadableMessages::Clear() {
    const std::lock_guard lock(mutex_);
    hangUps_.clear();
    putOff_.clear();
    hasNotified_ = false;
}

}
