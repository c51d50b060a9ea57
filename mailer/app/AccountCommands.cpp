// The main window's commands for accounts and their mail.

#include <QGuiApplication>

#include "app/Application.h"
#include "app/MailerForm.h"
#include "app/TextNames.h"
#include "msglist/FolderPane.h"
#include "net/ui/LoginDialog.h"
#include "net/ui/MailService.h"
#include "settings/AccountWizard.h"
#include "ui/base/Lng.h"

namespace mailer {

namespace {

// A click with Shift means all accounts. A shortcut that has Shift in it means what it says.
bool MeansAllAccounts() { return QGuiApplication::keyboardModifiers() == Qt::ShiftModifier; }

}

// Selects the root folder of the last account in the store's list, which is taken to be the one
// that the wizard added. If the wizard returns false, the selection stays as it is.
void TMailerForm::NewAccount(TProperty&) {
    MailStore& store = application_.Store();
    if (!ExecuteAccountWizard(store, this)) return;
    if (const auto accounts = store.Accounts().All(); !accounts.empty())
        Select(store.Folders(*accounts.back()).Root());
}

// The account's connections, checker and listed problems are dropped before the account itself is
// removed, because all three refer to it. The root entry and the last remaining account can't be
// deleted.
void TMailerForm::DeleteAccount(TProperty&) {
    MailStore& store = application_.Store();
    const Ref<TUser> account = tree_->CurrentAccount();
    if (!account || account->IsRoot()) return;
    if (store.Accounts().All().size() == 1) return ShowMessage(this, Lng(NamedText::AccountLast));
    bool files = false;
    const ConfirmationText question{
        .text = QString::fromStdString(FormatText(NamedText::AskDeleteAccount, account->GetName())),
        .buttons = ButtonSet::YesNo,
        .icon = PromptIcon::Warning,
        .defaultButton = 1,
        .checkText = Lng(NamedText::DeleteAccountFiles)};
    if (ShowConfirmation(this, question, &files) != ButtonResult::Yes) return;
    // Disconnecting may change the list of jobs, so the loop runs over a copy.
    for (const auto& job : std::vector(application_.Connections().Jobs()))
        if (job->Account() == account->Number())
            application_.Connections().Disconnect(*job, DisconnectKind::Abort);
    application_.Mail().Checkers().Forget(*account);
    // The first part of a problem's key holds the account number.
    std::erase_if(problems_, [&](const auto& each) { return each.first.first == account->Number(); });
    ShowProblems();
    const Status removed =
        store.RemoveAccount(*account, files ? AccountList::Files::Delete : AccountList::Files::Keep);
    if (!removed) ShowMessage(this, QString::fromStdString(removed.error().text), PromptIcon::Error);
}

void TMailerForm::ChangeLogin(TProperty&) {
    const Ref<TUser> account = tree_->CurrentAccount();
    if (!account || account->IsRoot()) return;
    // The user name is filled in, but the password starts empty.
    LoginDialog dialog(QString::fromStdString(FormatText(NamedText::LoginChange, account->GetName())),
                       {account->GetUserName(), {}}, LoginDialog::Keeps::Always, this);
    if (dialog.exec() != QDialog::Accepted) return;
    const net::Login login = dialog.GetLogin();
    account->SetUserName(login.user);
    account->SetPassword(login.password);
    // The flag is set before SaveSettings, so it is saved together with the new login.
    account->Set(AccountProperty::NewPasswordPending, true);
    if (const Status saved = account->SaveSettings(); !saved)
        ShowMessage(this, QString::fromStdString(saved.error().text), PromptIcon::Error);
}

// The property's value is an account number, and one that matches no account is ignored. Choosing
// the current account does nothing, so the folder selected in it stays selected.
void TMailerForm::GoToAccount(TProperty& account) {
    const auto chosen =
        application_.Store().Accounts().FindByNumber(static_cast<std::uint32_t>(account.GetInt()));
    if (chosen && chosen != tree_->CurrentAccount()) Select(application_.Store().Folders(*chosen).Root());
}

// Serves both the current account and one picked by number. An account that isn't unlocked is not
// checked; the user gets a message instead.
void TMailerForm::GetMailFor(TUser& account) {
    if (!account.IsUnlocked())
        return ShowMessage(this,
                           QString::fromStdString(FormatText(NamedText::AccountBusy, account.GetName())));
    application_.Mail().Rounds().Check(account);
}

void TMailerForm::SendMailFor(TUser& account) {
    // Counting first means that the user gets a message instead of a round with nothing to send.
    if (MailTransfer::CountQueued(application_.Store(), account) == 0)
        return ShowMessage(this, Lng(Text::NothingToSend));
    application_.Mail().Rounds().Send(account);
}

// Only Shift on its own means all accounts; with Ctrl+Shift the current account is used. A root or
// missing account is passed over without a message.
void TMailerForm::GetMail(TProperty& command) {
    if (MeansAllAccounts()) return GetAllMail(command);
    if (const Ref<TUser> account = tree_->CurrentAccount(); account && !account->IsRoot())
        GetMailFor(*account);
}

void TMailerForm::SendMail(TProperty& command) {
    if (MeansAllAccounts()) return SendAllMail(command);
    if (const Ref<TUser> account = tree_->CurrentAccount(); account && !account->IsRoot())
        SendMailFor(*account);
}

void TMailerForm::GetAllMail(TProperty&) { application_.Mail().Rounds().CheckAll(); }

void TMailerForm::SendAllMail(TProperty&) {
    if (!application_.Mail().Rounds().SendAll()) ShowMessage(this, Lng(Text::NothingToSend));
}

// Unlike SendAllMail, this ignores the result of SendAll, so having nothing to send brings no
// message here.
void TMailerForm::GetAndSendAll(TProperty&) {
    application_.Mail().Rounds().CheckAll();
    application_.Mail().Rounds().SendAll();
}

// An account number that isn't found is ignored. Shift has no effect here, since the command
// itself names the account.
void TMailerForm::GetMailOf(TProperty& account) {
    const auto chosen =
        application_.Store().Accounts().FindByNumber(static_cast<std::uint32_t>(account.GetInt()));
    if (chosen) GetMailFor(*chosen);
}

void TMailerForm::SendMailOf(TProperty& account) {
    const auto chosen =
        application_.Store().Accounts().FindByNumber(static_cast<std::uint32_t>(account.GetInt()));
    if (chosen) SendMailFor(*chosen);
}

}
