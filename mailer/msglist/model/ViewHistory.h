#pragma once

#include <cstddef>
#include <vector>

#include "store/msgbase/MailMessage.h"

namespace mailer {

// The messages that were looked at last, oldest first, with a position that "back" and "forward" move.
class TMsgViewHistory {
public:
    static constexpr std::size_t kMostMessages = 100;

    // Comes to the end of the history, also from an earlier place in it. Looking again at the one where the
    // position is changes nothing.
    void AddViewed(const TMailMessage& message);

    // Null beyond the ends, and if the history is empty.
    const TMailMessage* Current() const {
        return position_ < messages_.size() ? messages_[position_].get() : nullptr;
    }
    bool CanMove(int steps) const;
    // Stops at the ends.
    const TMailMessage* Move(int steps);
    const std::vector<Ref<TMailMessage>>& Messages() const { return messages_; }

private:
    std::vector<Ref<TMailMessage>> messages_;
    std::size_t position_ = 0;
};

}
