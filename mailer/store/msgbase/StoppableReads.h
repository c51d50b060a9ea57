#pragma once

#include <functional>
#include <stop_token>

#include "core/base/Result.h"

namespace mailer {

// While this exists, TUnixMsgBase::ForEach fails with Cancelled on this thread as soon as `mustStop` returns
// true, even while it checks the index or skips messages, and so do the download of an attachment and that of
// messages which has not begun. Use it where nothing depends on a complete result.
class StoppableReads {
public:
    explicit StoppableReads(std::function<bool()> mustStop);
    explicit StoppableReads(std::stop_token stop);
    StoppableReads(const StoppableReads&) = delete;
    ~StoppableReads();

private:
    const std::function<bool()> mustStop_;
    const std::function<bool()>* const before_;
};

// Fails with Cancelled if a StoppableReads of this thread says so.
Status CheckStop();

}
