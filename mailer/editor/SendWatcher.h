#pragma once

#include <functional>
#include <list>
#include <memory>
#include <set>
#include <string>

#include "net/jobs/ConnectionCentre.h"
#include "store/msgbase/MessageRecord.h"
#include "ui/shell/Services.h"

namespace mailer::editor {

// Starts sending a queued message, and reports when the attempt is over. Main thread only.
class SendWatcher {
public:
    explicit SendWatcher(Services& services);

    // `ended` is called later, with the reason if a connection failed.
    void Send(TUser& account, MessageNumber number, std::function<void(std::string)> ended);

private:
    // The message may travel with any job of its account, so the attempt lasts until all of them have ended.
    struct Attempt {
        std::uint32_t account;
        std::function<void(std::string)> ended;
        std::set<ConnectionCentre::Job> jobs = {};
    };
    void Update();

    Services& services_;
    std::list<Attempt> attempts_;
    EventWatcher watcher_;
};

}
