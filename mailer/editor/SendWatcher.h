#pragma once

#include <functional>
#include <list>
#include <memory>
#include <set>
#include <vector>

#include "net/jobs/ConnectionCentre.h"
#include "net/transfer/SendFailures.h"
#include "ui/shell/Services.h"

namespace mailer::editor {

// Starts sending a queued message, and reports when the attempt is over. Main thread only.
class SendWatcher {
public:
    explicit SendWatcher(Services& services);

    // `ended` is called later. The message has left the Outbox unless it failed.
    void Send(TUser& account, MessageNumber number, std::function<void(SendFailure)> ended);

private:
    // The message may travel with any job of its account, so the attempt lasts until one of them reports its
    // failure, or all of them have ended.
    struct Attempt {
        std::uint32_t account;
        MessageNumber number;
        std::function<void(SendFailure)> ended;
        std::set<ConnectionCentre::Job> earlier; // The jobs that had ended before this attempt.
        std::set<ConnectionCentre::Job> jobs = {};
    };
    std::vector<ConnectionCentre::Job> SendingJobs(std::uint32_t account) const;
    void Update();

    Services& services_;
    std::list<Attempt> attempts_;
    EventWatcher watcher_;
};

}
