#pragma once

#include <memory>
#include <vector>

#include "core/Ref.h"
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

    // Returns the account of the selected folder. While the list of correspondents is shown, no folder is
    // selected, and the commands keep to the account before it.
    Ref<TUser> CurrentAccount() const;
    void GetMailFor(TUser& account);
    void SendMailFor(TUser& account);
    void ShowMonitor() const;
    // Reports that nothing is queued, and what else is in the Outboxes.
    void ShowNothingToSend(const std::vector<Ref<TUser>>& accounts) const;
    QWidget* Owner() const;
    // The user may be asked again about a certificate that was refused, and does not wait until a dial-up
    // entry is tried again.
    MailRounds& RoundsForUser();

    Services& services_;
    MailRounds& rounds_;
    std::uint32_t lastAccount_ = 0;
    std::unique_ptr<CommandRunner<TransferCommands>> runner_;
    EventWatcher stateWatcher_;
};

}
