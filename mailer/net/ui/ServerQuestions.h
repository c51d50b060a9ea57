#pragma once

#include <filesystem>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "core/UserPrompts.h"
#include "core/platform/RequestQueue.h"
#include "net/Trust.h"
#include "net/transfer/MailJob.h"
#include "store/accounts/IdList.h"

namespace mailer {

// What servers make the user decide: whom to trust, and how to log in. The questions come from the threads of
// the jobs, which wait; the main thread, whose queue this is, shows them, one at a time. When that queue
// closes, they answer themselves with no.
class ServerQuestions final : public net::Trust {
public:
    ServerQuestions(platform::RequestQueue& mainQueue, UserPrompts& prompts, StoredFiles& files,
                    const std::filesystem::path& dataFolder);

    std::optional<LoginAnswer> AskLogin(const TUser& account, const net::Login& known);

    // An accepted certificate stays accepted for its host until the program ends, or permanently if the user
    // asks for that.
    bool IsAccepted(const std::string& host, const std::string& certificate) override;
    net::TrustAnswer Ask(const net::TrustQuestion& question) override;

private:
    platform::RequestQueue& mainQueue_;
    UserPrompts& prompts_;
    std::mutex asking_;         // held while a question is open; taken before mutex_
    IdList kept_;               // Each line is a host, a space and a certificate in Base64.
    mutable std::mutex mutex_;  // guards the next one
    std::set<std::string> now_; // the same, for this run
};

}
