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

    // A certificate that the user accepts is trusted until the program ends, or for good when he wants that.
    // It is that one certificate, never its issuer.
    std::vector<std::string> TrustedCertificates() override;
    net::TrustAnswer Ask(const net::TrustQuestion& question) override;

private:
    bool IsTrusted(const std::string& certificate) const;

    platform::RequestQueue& mainQueue_;
    UserPrompts& prompts_;
    std::mutex asking_;         // held while a question is open; taken before mutex_
    IdList kept_;               // in base64
    mutable std::mutex mutex_;  // guards the next one
    std::set<std::string> now_; // the same, for this run
};

}
