#pragma once

#include <chrono>
#include <filesystem>
#include <mutex>
#include <optional>
#include <set>
#include <string>

#include "core/platform/RequestQueue.h"
#include "net/Trust.h"
#include "net/transfer/MailJob.h"
#include "net/ui/CertViewForm.h"
#include "store/accounts/IdList.h"
#include "store/config/BackupSources.h"

namespace mailer {

// A certificate that the user has accepted permanently, for one server or as an authority for all of them.
struct AcceptedCertificate {
    static constexpr std::string_view kAnyHost = "<ROOT>"; // No server has this name.
    std::string host;
    std::string certificate; // DER
    auto operator<=>(const AcceptedCertificate&) const = default;
};

// Asks the user about certificates and logins. A job's thread calls it and waits, while the main thread shows
// one question at a time. Once the main queue is closed, every answer is no.
class ServerQuestions final : public net::Trust, public TrustedRoots {
public:
    ServerQuestions(platform::RequestQueue& mainQueue, StoredFiles& files,
                    const std::filesystem::path& dataFolder);

    std::optional<LoginAnswer> AskLogin(const LoginQuestion& question);

    // An accepted certificate stays accepted for its host until the program ends, or permanently if the user
    // asks for that.
    bool IsAccepted(const std::string& host, const std::string& certificate) override;
    void NoteValid(const std::string& host) override;
    // Refuses without a question after an earlier refusal, or if the server had a valid certificate before,
    // unless the user has just asked for mail. Otherwise the login page of a hotel would bring the question
    // up whenever the program tries to connect, perhaps in the middle of the user's typing.
    net::TrustAnswer Ask(const net::TrustQuestion& question) override;
    // Allows questions again. Call this when the user wants to fetch or send mail.
    void AskAgain();
    std::vector<std::string> TrustedAuthorities() override;
    Status AddTrustedRoot(const std::string& certificate) override;

    // Returns the authorities that vouch for signed mail. They vouch for servers too, but not the other way
    // round. Set at start-up and called on any thread.
    std::function<std::vector<std::string>()> rootsForMail;

    std::vector<AcceptedCertificate> AcceptedCertificates() const;
    // The user is asked about it again when the server presents it next.
    Status Withdraw(const std::vector<AcceptedCertificate>& accepted);
    // The accepted certificates in a backup. Restoring adds them to the present ones.
    BackupSource MakeBackupSource();

private:
    platform::RequestQueue& mainQueue_;
    StoredFiles& files_;
    std::mutex asking_; // Held while a question is open; guards the next line. Taken before mutex_.
    std::chrono::steady_clock::time_point rootAddedAt_;
    IdList kept_;                   // Each line is a host or kAnyHost, a space and a certificate in Base64.
    IdList valid_;                  // The hosts that have had a valid certificate.
    mutable std::mutex mutex_;      // Guards the next three.
    std::set<std::string> now_;     // Lines as in kept_, for this run only.
    std::set<std::string> refused_; // Hosts.
    std::optional<std::chrono::steady_clock::time_point> wantedAt_; // When the user last asked for mail.
};

}
