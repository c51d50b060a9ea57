#pragma once

#include <memory>
#include <stop_token>
#include <string>

namespace mailer {
class ConnectionCentre;
class TUser;
}

namespace mailer::filters {

// Lists a wait among the jobs of the connection centre until the result is destroyed. Aborting the job
// requests `stop`. Safe from any thread.
std::shared_ptr<void> ShowWaitingJob(ConnectionCentre& centre, const TUser& account, const std::string& text,
                                     std::stop_source stop);

}
