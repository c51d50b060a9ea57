#pragma once

#include <memory>

#include "ui/controls/CommandTable.h"
#include "ui/shell/Services.h"

namespace mailer {

class MailRounds;

// The main window's commands for fetching and sending mail.
class TransferCommands {
public:
    TransferCommands(Services& services, MailRounds& rounds);

private:
    void GetMail(TProperty&);
    void SendMail(TProperty&);
    void GetAllMail(TProperty&);
    void SendAllMail(TProperty&);
    void GetAndSendAll(TProperty&);
    void GetMailOf(TProperty& account);
    void SendMailOf(TProperty& account);
    bool HasAccount(NameId) const;

    static const Command<TransferCommands> kCommands[];

    void GetMailFor(TUser& account);
    void SendMailFor(TUser& account);
    void ShowMonitor() const;
    QWidget* Owner() const;

    Services& services_;
    MailRounds& rounds_;
    std::unique_ptr<CommandRunner<TransferCommands>> runner_;
    EventWatcher stateWatcher_;
};

}
