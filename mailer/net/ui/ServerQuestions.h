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

// Asks the user about certificates and logins. A job's thread calls it and waits, while the main thread shows
// one question at a time. Once the main queue is closed, every answer is no.
class ServerQuestions final : public net::Trust {
public:
    ServerQuestions(platform::RequestQueue& mainQueue, UserPrompts& prompts, StoredFiles& files,
                    const std::filesystem::path& dataFolder);

    std::optional<LoginAnswer> AskLogin(const TUser& account, const net::Login& known,
                                        const std::string& refusal);

    // An accepted certificate stays accepted for its host until the program ends, or permanently if the user
    // asks for that.
    bool IsAccepted(const std::string& host, const std::string& certificate) override;
    net::TrustAnswer Ask(const net::TrustQuestion& question) override;

private:
    platform::RequestQueue& mainQueue_;
    UserPrompts& prompts_;
    std::mutex asking_;         // Held while a question is open. Taken before mutex_.
    IdList kept_;               // Each line is a host, a space and a certificate in Base64.
    mutable std::mutex mutex_;  // Guards now_.
    std::set<std::string> now_; // Such lines for this run only.
};

}
