#include "net/ui/ServerQuestions.h"

#include <QPointer>

#include "core/Log.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "net/ui/LoginDialog.h"
#include "net/ui/TextNames.h"
#include "net/ui/TlsTrustForm.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

namespace {

// No host has this name, so it tells a trusted root from a server's own certificate.
constexpr std::string_view kRootPrefix = "<ROOT> ";

std::string AcceptanceLine(const std::string& host, const std::string& certificate) {
    return ToLowerAscii(host) + " " + crypto::Base64(certificate);
}

}

ServerQuestions::ServerQuestions(platform::RequestQueue& mainQueue, StoredFiles& files,
                                 const std::filesystem::path& dataFolder)
    : mainQueue_(mainQueue),
      kept_(files,
            [file = dataFolder / DataFiles::TrustedServers.Name(files.Enciphered())] { return file; }) {}

std::optional<LoginAnswer> ServerQuestions::AskLogin(const TUser& account, const net::Login& known,
                                                     const std::string& refusal) {
    const std::lock_guard lock(asking_);
    const std::string reason =
        (refusal.empty() ? "" : refusal + "\n\n") + FormatText(NamedText::LoginReason, account.GetName());
    const auto storage = account.Get(AccountProperty::AskPassword) ? LoginDialog::Storage::Never
                                                                   : LoginDialog::Storage::AsChosen;
    // Copies: a job that stops waiting leaves while the window is open.
    auto answer = mainQueue_.Call([reason, known, storage]() -> std::optional<LoginAnswer> {
        QPointer<LoginDialog> dialog =
            new LoginDialog(QString::fromStdString(reason), known, storage, ActiveOwner());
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
    std::vector<std::string> roots;
    for (const std::string& line : kept_.All())
        if (line.starts_with(kRootPrefix))
            roots.push_back(QByteArray::fromBase64(line.c_str() + kRootPrefix.size()).toStdString());
    return roots;
}

Status ServerQuestions::AddTrustedRoot(const std::string& certificate) {
    return kept_.Add({std::string(kRootPrefix) + crypto::Base64(certificate)});
}

net::TrustAnswer ServerQuestions::Ask(const net::TrustQuestion& question) {
    if (question.certificates.empty()) return net::TrustAnswer::No;
    const std::string& own = question.certificates.front();
    const std::string line = AcceptanceLine(question.host, own);
    const std::lock_guard lock(asking_);
    if (IsAccepted(question.host, own)) return net::TrustAnswer::Once; // answered for another job meanwhile
    const TrustChoice choice = mainQueue_.Call([this, question] { return ShowTlsTrust(question, *this); })
                                   .value_or(TrustChoice::Refuse);
    if (choice == TrustChoice::Refuse) return net::TrustAnswer::No;
    if (choice == TrustChoice::RootAdded) return net::TrustAnswer::CheckAgain;
    {
        const std::lock_guard guard(mutex_);
        now_.insert(line);
    }
    if (choice == TrustChoice::AddToTrusted)
        if (const Status kept = kept_.Add({line}); !kept) TellUser(kept.error().text);
    return net::TrustAnswer::Once;
}

}
