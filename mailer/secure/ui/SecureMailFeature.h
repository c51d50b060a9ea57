#pragma once

#include <QPointer>

#include "core/platform/TimeLimit.h"
#include "crypto/tokens/ui/TokenQuestions.h"
#include "secure/mail/SecureRules.h"
#include "secure/ui/FrameCommands.h"
#include "secure/ui/SecureQuestions.h"
#include "ui/shell/AccountKeys.h"
#include "ui/shell/Feature.h"
#include "viewer/Security.h"

namespace mailer::secure {

// Connects S/MIME and OpenPGP with the rest of the program. It provides SecureMail, smime::SmimeEngine,
// viewer::SecurityEngines and addrbook::CertificateTools through Services::interfaces.
class SecureMailFeature final : public Feature, private AccountKeys {
public:
    explicit SecureMailFeature(Services& services);
    ~SecureMailFeature() override;

    void StopThreads() override {
        mail_.Gpg().Abort();
        mail_.Smime().Abort();
        const platform::TimeLimit limit(std::chrono::seconds(2)); // A driver may hang.
        tokens::LogOut(limit.Token());
    }

private:
    static const Command<SecureMailFeature> kCommands[];
    void FindCertificates(TProperty&);
    bool HasAccount(NameId) const;

    Status PassOn(const TUser& account, MayAsk mayAsk) override;

    void ServeEngines();
    void ServeSending();
    void ServeWindows();
    void Attach(QObject* commands);

    Services& services_;
    SecureQuestions questions_;
    tokens::TokenQuestions tokenQuestions_;
    SecureMail mail_;
    SecureRules rules_;
    smime::CertificateWindows certificates_;
    viewer::SecurityEngines engines_;
    CommandRunner<SecureMailFeature> runner_;
    std::vector<QPointer<QObject>> attached_; // The commands of windows, which must not outlive the engines.
    std::vector<Interfaces::Offer> offers_;
    std::vector<EventWatcher> watchers_;
};

}
