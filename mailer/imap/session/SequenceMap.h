#pragma once

#include <algorithm>
#include <vector>

#include "imap/protocol/UidSet.h"

namespace mailer::imap {

// The UIDs of the selected mailbox by sequence number. Each connection has its own, because each is told of
// expunged messages at its own time.
class SequenceMap {
public:
    // A server cannot make the map use more memory than this many entries.
    static constexpr std::uint32_t kMaxKnown = 20'000'000;

    std::uint32_t Count() const { return count_; }
    void SetCount(std::uint32_t count) {
        count_ = count;
        if (uids_.size() > count) uids_.clear(); // Only EXPUNGE may lower the count.
    }
    void SetSeqUid(std::uint32_t sequence, Uid uid) {
        if (sequence == 0 || sequence > std::min(count_, kMaxKnown)) return;
        if (uids_.size() < sequence) uids_.resize(sequence);
        uids_[sequence - 1] = uid;
    }
    // `uids` are all UIDs of the mailbox in ascending order.
    void Assign(std::vector<Uid> uids) { uids_ = std::move(uids); }
    // Returns 0 if the UID is not known.
    Uid SeqToUid(std::uint32_t sequence) const {
        return sequence != 0 && sequence <= uids_.size() ? uids_[sequence - 1] : 0;
    }
    // Lowers all higher sequence numbers and returns the removed UID, or 0 if it was not known.
    Uid Expunge(std::uint32_t sequence) {
        if (sequence == 0 || sequence > count_) return 0;
        const Uid uid = SeqToUid(sequence);
        if (sequence <= uids_.size()) uids_.erase(uids_.begin() + (sequence - 1));
        --count_;
        return uid;
    }
    // The UIDs from sequence number 1 on; 0 where unknown. There may be fewer than Count().
    const std::vector<Uid>& Uids() const { return uids_; }

private:
    std::vector<Uid> uids_;
    std::uint32_t count_ = 0;
};

}
