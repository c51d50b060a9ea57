/*
 * Lets the user change a mailbox password on the server without blocking the dialog. accept copies
 * the fields and hands them to ChangeServerPassword on a worker thread, which reports back through
 * invokeMethod, so that widgets are touched on the dialog's thread alone. Finish then closes the
 * dialog or leaves it open for another try. isRunning_ ties these together: it blocks a second
 * start and decides whether reject stops the exchange or closes the dialog.
 */
#include "settings/account/PasswordChanger.h"

#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QVBoxLayout>

#include "settings/account/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/pages/PageDialog.h"
#include "ui/pages/Rows.h"
#include "ui/shell/AccountWindows.h"

namespace mailer {

namespace {

using namespace rows;

// eAuthUser and eUser share one property, so the login and the mailbox start out equal. The Plain
// rows have no account property behind them.
constexpr PageRow kRows[] = {
    Bound(PageRow::Sealed, "eAuthUser", NamedText::AcctAuthUser, AccountProperty::UserName),
    Bound(PageRow::Password, "ePassword", NamedText::AcctPassword, AccountProperty::Password),
    Bound(PageRow::Sealed, "eUser", NamedText::AcctUser, AccountProperty::UserName),
    Plain(PageRow::Password, "eNewPass", NamedText::AcctNewPassword),
    Plain(PageRow::Password, "eConfirm", NamedText::AcctConfirm),
    Edit("eServer", NamedText::AcctServer, AccountProperty::MailServer),
    Plain(PageRow::Value, "lStatus"),
};

}

TPasswordChanger::TPasswordChanger(NetworkAccess network, Ref<TUser> account, QWidget* owner,
                                   std::int32_t port)
    : QDialog(owner),
      network_(std::move(network)),
      account_(std::move(account)),
      port_(port),
      page_(new SettingsPage("Default", kRows, account_->Context().secrets, this)) {
    setObjectName("TPasswordChanger");
    setWindowTitle(Lng(NamedText::AcctChangePasswordOn));
    setMinimumWidth(420);
    setProperty(kWaitsForServer, true);
    auto* all = new QVBoxLayout(this);
    all->addWidget(page_);
    all->addWidget(MakeOkCancel(*this));
    page_->Fill(account_->GetSettings());
    connect(page_, &SettingsPage::Changed, this, [this] { SetRunning(isRunning_); });
    SetRunning(false);
    page_->Get<QWidget>(FieldText("ePassword").empty() ? "ePassword" : "eNewPass").setFocus();
}

std::string TPasswordChanger::FieldText(const char* name) const {
    return page_->Get<QLineEdit>(name).text().toStdString();
}

void TPasswordChanger::SetRunning(bool running) {
    isRunning_ = running;
    for (QLineEdit* field : page_->findChildren<QLineEdit*>()) field->setEnabled(!running);
    page_->Get<QLabel>("lStatus").setText(running ? Lng(Text::Connecting) : QString());
    // With a server name, "new" in both fields enables the button. "new" and "New" do not, and
    // neither do two empty fields, although these are equal.
    findChild<QWidget*>("bOK")->setEnabled(!running && !FieldText("eServer").empty() &&
                                           !FieldText("eNewPass").empty() &&
                                           FieldText("eNewPass") == FieldText("eConfirm"));
}

void TPasswordChanger::accept() {
    if (isRunning_) return;
    SetRunning(true);
    const PasswordChange change{FieldText("eAuthUser"), FieldText("ePassword"), FieldText("eUser"),
                                FieldText("eNewPass")};
    thread_ = platform::Thread(
        "password change", [this, change, host = FieldText("eServer")](std::stop_token stop) {
            const auto showStatus = [this](TextId text) {
                QMetaObject::invokeMethod(this,
                                          [this, text] { page_->Get<QLabel>("lStatus").setText(Lng(text)); });
            };
            const Status result = ChangeServerPassword(
                MakeConnectionOptions(network_, {host, port_, &*account_}, stop), change, showStatus);
            QMetaObject::invokeMethod(this, [this, result] { Finish(result); });
        });
}

void TPasswordChanger::reject() { isRunning_ ? thread_.RequestStop() : QDialog::reject(); }

void TPasswordChanger::Finish(const Status& result) {
    SetRunning(false);
    // isRunning_ is false by now, so reject closes the dialog. Before SetRunning(false) it would
    // only ask the thread to stop again. After other errors the dialog stays open with its fields
    // editable.
    if (!result)
        return result.error().kind == ErrorKind::Cancelled ? reject() : ShowError(this, result.error());
    // The account follows only if the changed mailbox is its own user. One that stores no password
    // stays that way.
    if (account_->GetUserName() == FieldText("eUser") && !account_->GetPassword().empty()) {
        account_->SetPassword(FieldText("eNewPass"));
        if (const Status saved = account_->SaveSettings(); !saved) ShowError(this, saved.error());
    }
    ShowMessage(this, Lng(Text::PasswordHasBeenSuccessfullyChanged));
    // The base method, because the override would start another exchange now that isRunning_ is
    // false.
    QDialog::accept();
}

}
