#include "store/actions/MessageAction.h"

#include <algorithm>

namespace mailer {

std::string ActionResult::FirstProblem() const {
    if (whole) return whole->text;
    if (!failed.empty()) return failed.front().reason;
    return refused.empty() ? std::string() : refused.front().reason;
}

namespace {

// These would meet every single message again.
bool ConcernsTheFolder(const Error& error) {
    return error.kind == ErrorKind::NoSpace || error.kind == ErrorKind::NoAccess ||
           error.kind == ErrorKind::Busy || error.kind == ErrorKind::WrongKey;
}

}

void TMailMessageAction::Execute() {
    // Once each, in the order they are stored: the base reads and writes from front to back.
    std::sort(numbers_.begin(), numbers_.end());
    numbers_.erase(std::unique(numbers_.begin(), numbers_.end()), numbers_.end());
    if (auto prepared = Prepare(); !prepared) {
        result_.whole = prepared.error();
        return;
    }
    const auto updater = GetUpdater();
    if (updater) updater->Notify(Progress::Maximum, static_cast<std::int64_t>(numbers_.size()));
    for (std::span<const MessageNumber> rest = numbers_; !rest.empty();) {
        if (MustStop()) {
            result_.stopped = true;
            break;
        }
        const auto group = rest.first(std::min(GroupSize(), rest.size()));
        rest = rest.subspan(group.size());
        auto done = Process(group, result_);
        if (!done && ConcernsTheFolder(done.error())) {
            result_.whole = done.error();
            break;
        }
        if (!done)
            for (const MessageNumber number : group)
                if (auto single = Process({&number, 1}, result_); !single)
                    result_.failed.push_back({number, single.error().text});
        if (updater) updater->Notify(Progress::Advance, static_cast<std::int64_t>(group.size()));
    }
    Finish(result_);
}

}
