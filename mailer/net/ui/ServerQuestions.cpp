#include "net/ui/ServerQuestions.h"

#include <QPointer>

#include "core/Log.h"
#include "core/Texts.h"
#include "crypto/Hash.h"
#include "net/ui/LoginDialog.h"
#include "net/ui/TextNames.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

namespace {

std::string AcceptanceLine(const std::string& host, const std::string& certificate) {
    return ToLowerAscii(host) + " " + crypto::Base64(certificate);
}

// "AB:CD:...", as other programs and people who run servers show it.
std::string Fingerprint(const std::string& certificate) {
    std::string text;
    for (const char c : crypto::Hash(crypto::HashKind::Sha256, certificate))
        text += (text.empty() ? "" : ":") + ToUpperAscii(crypto::LowerHex({&c, 1}));
    return text;
}

}

ServerQuestions::ServerQuestions(platform::RequestQueue& mainQueue, UserPrompts& prompts, StoredFiles& files,
                                 const std::filesystem::path& dataFolder)
    : mainQueue_(mainQueue),
      prompts_(prompts),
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

net::TrustAnswer ServerQuestions::Ask(const net::TrustQuestion& question) {
    if (question.certificates.empty()) return net::TrustAnswer::No;
    const std::string& own = question.certificates.front();
    const std::string line = AcceptanceLine(question.host, own);
    const std::lock_guard lock(asking_);
    if (IsAccepted(question.host, own)) return net::TrustAnswer::Once; // answered for another job meanwhile
    bool remember = false;
    const Answer answer =
        prompts_.Ask({.caption = GetLng(NamedText::TrustCaption),
                      .text = FormatText(NamedText::TrustText, question.host, question.reason,
                                         question.summary, Fingerprint(own)),
                      .buttons = Buttons::YesNo,
                      .icon = PromptIcon::Warning,
                      .preset = Answer::No,
                      .checkText = GetLng(NamedText::TrustRemember)},
                     remember);
    if (answer != Answer::Yes) return net::TrustAnswer::No;
    {
        const std::lock_guard guard(mutex_);
        now_.insert(line);
    }
    if (remember)
        if (const Status kept = kept_.Add({line}); !kept) TellUser(kept.error().text);
    return net::TrustAnswer::Once;
}

}
