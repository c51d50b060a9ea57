/*
 * Asks for a user name and password and, if the caller allows it, whether to store them. The
 * constructor builds the window and keeps OK disabled until both fields have text. The caller then
 * reads the fields with GetLogin and IsToBeKept, which do not themselves tell whether the dialog
 * was accepted.
 */
#include "net/ui/LoginDialog.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>

#include "net/ui/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/PasswordLayout.h"

namespace mailer {

LoginDialog::LoginDialog(const QString& caption, const QString& reason, const net::Login& known,
                         Storage storage, QWidget* parent)
    : QDialog(parent),
      user_(new QLineEdit(QString::fromStdString(known.user))),
      password_(new QLineEdit),
      keep_(new QCheckBox(Lng(Text::UpdateAccountsData))) {
    setObjectName("LoginDialog");
    setWindowTitle(caption);
    user_->setObjectName("eUser");
    password_->setObjectName("ePassword");
    password_->setEchoMode(QLineEdit::Password);
    keep_->setObjectName("cbRemember");
    // With Storage::Never the box is both hidden and cleared, so IsToBeKept returns false without
    // a special case. Otherwise storing is preselected.
    keep_->setChecked(storage != Storage::Never);
    keep_->setVisible(storage == Storage::AsChosen);
    auto* show = new QCheckBox(Lng(NamedText::MasterPasswordShow));
    show->setObjectName("cbShow");

    auto* text = new QLabel(reason);
    text->setObjectName("lReason");
    // By default a QLabel guesses whether a text is rich text. The reason is to appear literally,
    // even if it contains markup.
    text->setTextFormat(Qt::PlainText);
    text->setWordWrap(true);
    text->setMinimumWidth(360);
    auto* fields = new QFormLayout;
    fields->addRow(Lng(Text::Username), user_);
    fields->addRow(Lng(NamedText::WizardPassword), password_);
    fields->addRow(QString(), show);
    fields->addRow(QString(), keep_);

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Ok | QDialogButtonBox::Cancel);
    QPushButton* confirm = buttons->button(QDialogButtonBox::Ok);
    confirm->setObjectName("bConfirm");

    auto* texts = new QVBoxLayout;
    texts->addWidget(text);
    texts->addSpacing(6);
    texts->addLayout(fields);
    LayOutPasswordDialog(*this, texts, buttons);

    const auto check = [this, confirm] {
        confirm->setEnabled(!user_->text().isEmpty() && !password_->text().isEmpty());
    };
    connect(user_, &QLineEdit::textChanged, this, check);
    connect(password_, &QLineEdit::textChanged, this, check);
    connect(show, &QCheckBox::toggled, this,
            [this](bool plain) { password_->setEchoMode(plain ? QLineEdit::Normal : QLineEdit::Password); });
    connect(buttons, &QDialogButtonBox::accepted, this, &QDialog::accept);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    // textChanged reports only later edits, so the first state is set here. The password is still
    // empty, which means that OK starts out disabled even if the user name is known.
    check();
    (known.user.empty() ? user_ : password_)->setFocus();
}

net::Login LoginDialog::GetLogin() const {
    // The texts are returned as typed, in UTF-8 and with any spaces around them.
    return {user_->text().toStdString(), password_->text().toStdString()};
}

bool LoginDialog::IsToBeKept() const { return keep_->isChecked(); }

}
