#pragma once

#include <functional>

namespace mailer {

// While this exists, TUnixMsgBase::ForEach fails with Cancelled on this thread as soon as `mustStop` returns
// true, even while it checks the index or skips messages. Use it where nothing depends on a complete result.
class StoppableReads {
public:
    // The function must outlive the object.
    explicit StoppableReads(const std::function<bool()>& mustStop);
    StoppableReads(const StoppableReads&) = delete;
    ~StoppableReads();

private:
    const std::function<bool()>* const before_;
};

}
