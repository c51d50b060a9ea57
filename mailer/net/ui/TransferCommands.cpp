/*
 * Turns the commands for fetching and sending into rounds on MailRounds, for one account or for
 * all. The commands for one account look it up, see that it is unlocked if mail has to move, and
 * start the round through RoundsForUser. A round that starts brings up the connection monitor,
 * while a send command that finds nothing queued answers with counts of the drafts and postponed
 * messages. A watcher on the selection notes the last account, which remains the target while no
 * folder is selected.
 */
#include "net/ui/TransferCommands.h"

#include "core/CountText.h"
#include "core/Log.h"
#include "net/dialup/Dialler.h"
#include "net/transfer/MailRounds.h"
#include "net/ui/MailService.h"
#include "net/ui/ServerQuestions.h"
#include "net/ui/TextNames.h"
#include "ui/base/HeldKeys.h"
#include "ui/base/Lng.h"
#include "ui/shell/AccountWindows.h"
#include "ui/shell/CommandFolder.h"
#include "ui/shell/MainWindow.h"
#include "ui/shell/OpenLink.h"
#include "ui/shell/Selection.h"

namespace mailer {

namespace {

// A click with Shift alone means all accounts. Shortcuts that include Shift keep their own meaning.
bool MeansAllAccounts() { return GetHeldModifiers() == Qt::ShiftModifier; }

// Returns whether mail may be fetched and sent for the account, after asking for its access password if need
// be.
bool IsReady(TUser& account, QWidget* owner) {
    // UnlockAccount can return true although the account is still not unlocked, so the state is
    // read again before mail may move.
    if (account.IsUnlocked()) return true;
    if (UnlockAccount(account, owner) && account.IsUnlocked()) return true;
    if (account.IsAccessible()) ShowMessage(owner, Lng(NamedText::AccountBusy, account.GetName()));
    return false;
}

}

// The third member, where there is one, decides whether the command is enabled. The rows without
// it work on all accounts or take an account number from the command, so the selection does not
// matter to them.
const Command<TransferCommands> TransferCommands::kCommands[] = {
    {"AccountFetchAll"_id, &TransferCommands::GetAllMail},
    {"AccountFetchMailCurrent"_id, &TransferCommands::GetMail, &TransferCommands::HasAccount},
    {"AccountSendAllQueued"_id, &TransferCommands::SendAllMail},
    {"AccountSendCheckAll"_id, &TransferCommands::GetAndSendAll},
    {"AccountSendMailCurrent"_id, &TransferCommands::SendMail, &TransferCommands::HasAccount},
    {"GetMailForAccount"_id, &TransferCommands::GetMailOf},
    {"SendMailForAccount"_id, &TransferCommands::SendMailOf},
};

// stateWatcher_ is declared after runner_, so it is made last and destroyed first, and its
// callback finds a living runner_.
TransferCommands::TransferCommands(Services& services, MailRounds& rounds)
    : services_(services),
      rounds_(rounds),
      runner_(new CommandRunner<TransferCommands>(*this, services.window.Commands(), kCommands)),
      stateWatcher_(services.selection.stateChanged.Watch([this] {
          // A selection without an account leaves the old number in place. The number is stored
          // before UpdateEnabled, because HasAccount may read it through CurrentAccount.
          if (const Ref<TUser> account = services_.selection.Account()) lastAccount_ = account->Number();
          runner_->UpdateEnabled();
      })) {
    runner_->UpdateEnabled();
}

QWidget* TransferCommands::Owner() const { return &services_.window.Widget(); }

void TransferCommands::ShowMonitor() const {
    if (auto* monitor = services_.interfaces.Find<ConnectionMonitor>()) monitor->ShowForUser();
}

void TransferCommands::ShowNothingToSend(const std::vector<Ref<TUser>>& accounts) const {
    std::size_t drafts = 0, postponed = 0;
    for (const Ref<TUser>& account : accounts) {
        // The Outbox of an account that is not accessible is left out of the counts.
        const TMailFolder* outbox =
            account->IsAccessible() ? services_.store.Folders(*account).Outbox() : nullptr;
        if (!outbox || !outbox->HasMessageBase()) continue;
        const auto count = [&](const MessageRow& row) {
            // Only parked messages count: with Delayed as well they are postponed, without it they
            // are drafts. Returning true goes on to the next message.
            if (row.Record().Is(MessageFlag::Parked))
                ++(row.Record().Is(MessageFlag::Delayed) ? postponed : drafts);
            return true;
        };
        // A failed walk is only logged. What was counted up to then stands, and the other accounts
        // still follow.
        if (const Status walked =
                outbox->Handle()->OpenBase()->ForEach({.exclude = MessageFlag::Deleted}, count);
            !walked)
            LogError("TransferCommands", walked.error().text);
    }
    QString text = Lng(Text::NothingToSend);
    // This break ends the first sentence, and each count brings a break of its own. With 2 drafts
    // and 1 postponed message, the text is the sentence, an empty line and two lines.
    if (drafts + postponed > 0) text += u'\n';
    if (drafts > 0)
        text +=
            u'\n' + Lng(drafts == 1 ? NamedText::OneDraftWaits : NamedText::DraftsWait, FormatCount(drafts));
    if (postponed > 0)
        text += u'\n' + Lng(postponed == 1 ? NamedText::OnePostponedWaits : NamedText::PostponedWait,
                            FormatCount(postponed));
    ShowMessage(Owner(), text);
}

bool TransferCommands::HasAccount(NameId) const { return bool(CurrentAccount()); }

// The result may be null, for instance when the account with the noted number is gone, so the
// callers test it.
Ref<TUser> TransferCommands::CurrentAccount() const {
    return CommandFolder(services_) ? CommandAccount(services_)
                                    : services_.store.Accounts().FindByNumber(lastAccount_);
}

// To be called for each round that the user starts, and before it starts, as the retry and the new
// questions are meant for that round. The Dialler may be absent, but MailService must be there.
MailRounds& TransferCommands::RoundsForUser() {
    if (auto* dialler = services_.interfaces.Find<dialup::Dialler>()) dialler->RetryNow();
    services_.interfaces.Get<MailService>().Questions().AskAgain();
    return rounds_;
}

void TransferCommands::GetMailFor(TUser& account) {
    if (IsReady(account, Owner()) && RoundsForUser().Check(account)) ShowMonitor();
}

void TransferCommands::SendMailFor(TUser& account) {
    // With an empty queue no password is asked for. Send is still called, and the message appears
    // only if it returns false too.
    if (MailTransfer::CountQueued(services_.store, account) == 0) {
        if (!RoundsForUser().Send(account)) ShowNothingToSend({Ref(&account)});
    } else if (IsReady(account, Owner()) && RoundsForUser().Send(account)) {
        ShowMonitor();
    }
}

void TransferCommands::GetMail(TProperty& command) {
    // The modifiers must be exactly Shift, so Ctrl+Shift still fetches for the current account.
    if (MeansAllAccounts()) return GetAllMail(command);
    if (const Ref<TUser> account = CurrentAccount()) GetMailFor(*account);
}

void TransferCommands::SendMail(TProperty& command) {
    if (MeansAllAccounts()) return SendAllMail(command);
    if (const Ref<TUser> account = CurrentAccount()) SendMailFor(*account);
}

void TransferCommands::GetAllMail(TProperty&) {
    if (RoundsForUser().CheckAll()) ShowMonitor();
}

void TransferCommands::SendAllMail(TProperty&) {
    RoundsForUser().SendAll() ? ShowMonitor() : ShowNothingToSend(services_.store.Accounts().All());
}

void TransferCommands::GetAndSendAll(TProperty&) {
    // The result is kept so that both rounds are started. Written as one condition with the check
    // first, sending would be skipped whenever checking had begun.
    const bool checks = RoundsForUser().CheckAll();
    if (RoundsForUser().SendAll() || checks) ShowMonitor();
}

void TransferCommands::GetMailOf(TProperty& account) {
    // The command's value is the account number. If no account has it, nothing happens.
    const auto chosen = services_.store.Accounts().FindByNumber(static_cast<std::uint32_t>(account.GetInt()));
    if (chosen) GetMailFor(*chosen);
}

void TransferCommands::SendMailOf(TProperty& account) {
    const auto chosen = services_.store.Accounts().FindByNumber(static_cast<std::uint32_t>(account.GetInt()));
    if (chosen) SendMailFor(*chosen);
}

}
