#include "net/ui/ServerQuestions.h"

#include <QApplication>
#include <QPointer>

#include "core/Log.h"
#include "core/OneLine.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "net/ui/LoginDialog.h"
#include "net/ui/TextNames.h"
#include "net/ui/TlsTrustForm.h"
#include "ui/controls/TypingGuard.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/SecretQuestion.h"
#include "ui/dialogs/Unanswered.h"
#include "ui/shell/AccountWindows.h"

namespace mailer {

namespace {

constexpr DataFile kValidServers{"VALID.LST", "VALID.EST"};
// How long a connection may take that the user has asked for.
constexpr std::chrono::minutes kLongestAttempt(1);
constexpr std::string_view kBackupName = DataFiles::TrustedServers.plain;

std::string AcceptanceLine(const std::string& host, const std::string& certificate) {
    return (host == AcceptedCertificate::kAnyHost ? host : ToLowerAscii(host)) + " " +
           crypto::Base64(certificate);
}

std::optional<AcceptedCertificate> ParseAcceptance(std::string_view line) {
    const std::string host(CutToken(line, ' '));
    auto certificate = crypto::BytesOfBase64(line);
    if (host.empty() || !certificate || certificate->empty()) return std::nullopt;
    return AcceptedCertificate{host, std::move(*certificate)};
}

}

ServerQuestions::ServerQuestions(platform::RequestQueue& mainQueue, StoredFiles& files,
                                 const std::filesystem::path& dataFolder)
    : mainQueue_(mainQueue),
      files_(files),
      kept_(files, [file = dataFolder / DataFiles::TrustedServers.Name(files.Enciphered())] { return file; }),
      valid_(files, [file = dataFolder / kValidServers.Name(files.Enciphered())] { return file; }) {}

std::optional<LoginAnswer> ServerQuestions::AskLogin(const LoginQuestion& question) {
    const std::lock_guard lock(asking_);
    constexpr std::size_t kMostRefusalBytes = 500; // The server has written most of it.
    const std::string reason =
        (question.refusal.empty() ? "" : OnOneLine(question.refusal, kMostRefusalBytes) + "\n\n") +
        FormatText(NamedText::LoginReason, question.account.GetName(), question.server);
    const auto storage = question.account.Get(AccountProperty::AskPassword) ? LoginDialog::Storage::Never
                                                                            : LoginDialog::Storage::AsChosen;
    // Copies: a job that stops waiting leaves while the window is open.
    auto answer = mainQueue_.Call([turn = BeginSecretQuestion(), task = question.task, reason,
                                   known = question.known, storage]() -> std::optional<LoginAnswer> {
        QPointer<LoginDialog> dialog = new LoginDialog(
            QString::fromStdString(task), QString::fromStdString(reason), known, storage, ActiveOwner());
        CancelIfUnanswered(*dialog);
        // The user may be typing in another program.
        if (!QApplication::activeWindow()) {
            dialog->winId(); // Creates the window that is still hidden.
            TypingGuard::KeepKeysFrom(*dialog->windowHandle());
        }
        const bool accepted = dialog->exec() == QDialog::Accepted;
        if (!dialog) return std::nullopt; // its window went
        dialog->deleteLater();
        if (!accepted) return std::nullopt;
        return LoginAnswer{dialog->GetLogin(), dialog->IsToBeKept()};
    });
    return answer ? std::move(*answer) : std::nullopt;
}

bool ServerQuestions::IsAccepted(const std::string& host, const std::string& certificate) {
    const std::string line = AcceptanceLine(host, certificate);
    const std::lock_guard lock(mutex_);
    return now_.contains(line) || kept_.Contains(line);
}

std::vector<std::string> ServerQuestions::TrustedAuthorities() {
    std::vector<std::string> roots = rootsForMail ? rootsForMail() : std::vector<std::string>();
    for (AcceptedCertificate& accepted : AcceptedCertificates())
        if (accepted.host == AcceptedCertificate::kAnyHost) roots.push_back(std::move(accepted.certificate));
    return roots;
}

Status ServerQuestions::AddTrustedRoot(const std::string& certificate) {
    return kept_.Add({AcceptanceLine(std::string(AcceptedCertificate::kAnyHost), certificate)});
}

std::vector<AcceptedCertificate> ServerQuestions::AcceptedCertificates() const {
    std::vector<AcceptedCertificate> accepted;
    for (const std::string& line : kept_.All())
        if (auto parsed = ParseAcceptance(line)) accepted.push_back(std::move(*parsed));
    return accepted;
}

Status ServerQuestions::Withdraw(const std::vector<AcceptedCertificate>& accepted) {
    std::set<std::string> lines;
    for (const auto& [host, certificate] : accepted) lines.insert(AcceptanceLine(host, certificate));
    {
        const std::lock_guard lock(mutex_);
        for (const std::string& line : lines) now_.erase(line);
    }
    return kept_.Keep([&](const std::string& line) { return !lines.contains(line); });
}

BackupSource ServerQuestions::MakeBackupSource() {
    return {.save = [this]() -> Result<std::vector<BackupEntry>> {
                auto text = kept_.Text();
                if (!text) return text.error();
                if (text->empty()) return std::vector<BackupEntry>();
                return std::vector{BackupEntry{std::string(kBackupName), std::move(*text)}};
            },
            .accepts = [](std::string_view name) { return EqualNoCase(name, kBackupName); },
            .restore =
                [this](const BackupEntry& entry) {
                    std::vector<std::string> lines;
                    for (const std::string_view line : SplitLines(entry.bytes))
                        if (const auto parsed = ParseAcceptance(line))
                            lines.push_back(AcceptanceLine(parsed->host, parsed->certificate));
                    return kept_.Add(lines);
                }};
}

void ServerQuestions::NoteValid(const std::string& host) {
    if (const Status noted = valid_.Add({ToLowerAscii(host)}); !noted)
        LogError("ServerQuestions", noted.error().text);
}

void ServerQuestions::AskAgain() {
    const std::lock_guard lock(mutex_);
    refused_.clear();
    wantedAt_ = std::chrono::steady_clock::now();
}

net::TrustAnswer ServerQuestions::Ask(const net::TrustQuestion& question) {
    if (question.certificates.empty()) return net::TrustAnswer::No;
    const std::string& own = question.certificates.front();
    const std::string line = AcceptanceLine(question.host, own), host = ToLowerAscii(question.host);
    const auto asked = std::chrono::steady_clock::now();
    const std::lock_guard lock(asking_);
    // Answered for another job meanwhile, such as that of another account on this server.
    if (IsAccepted(question.host, own)) return net::TrustAnswer::Once;
    if (rootAddedAt_ > asked) return net::TrustAnswer::CheckAgain;
    net::TrustQuestion full = question;
    full.wasValidBefore = valid_.Contains(host);
    const auto ask = [this, full, host] {
        const QWidget* modal = QApplication::activeModalWidget();
        const bool isUserWaiting = modal && modal->property(kWaitsForServer).toBool();
        if (!isUserWaiting) {
            const std::lock_guard guard(mutex_);
            const bool isWanted =
                wantedAt_ && std::chrono::steady_clock::now() - *wantedAt_ < kLongestAttempt;
            if (refused_.contains(host) || (full.wasValidBefore && !isWanted)) return TrustChoice::NotAsked;
        }
        return ShowTlsTrust(full, *this);
    };
    const TrustChoice choice = mainQueue_.Call(ask).value_or(TrustChoice::NotAsked);
    if (choice == TrustChoice::NotAsked) return net::TrustAnswer::No;
    if (choice == TrustChoice::Refuse) {
        const std::lock_guard guard(mutex_);
        refused_.insert(host);
        wantedAt_.reset(); // The same login page may answer for the other servers.
        return net::TrustAnswer::No;
    }
    if (choice == TrustChoice::RootAdded) {
        rootAddedAt_ = std::chrono::steady_clock::now();
        return net::TrustAnswer::CheckAgain;
    }
    {
        const std::lock_guard guard(mutex_);
        now_.insert(line);
    }
    if (choice == TrustChoice::AddToTrusted)
        if (const Status kept = kept_.Add({line}); !kept) TellUser(kept.error().text);
    return net::TrustAnswer::Once;
}

}
