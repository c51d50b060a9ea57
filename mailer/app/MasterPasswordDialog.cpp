#include "app/MasterPasswordDialog.h"

#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QFormLayout>
#include <QIcon>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QStyle>
#include <QVBoxLayout>

#include "core/Ascii.h"
#include "core/Texts.h"

namespace mailer {

namespace {

QString Lng(auto text) { return QString::fromStdString(GetLng(text)); }

QLabel* MakeText(const QString& text, const char* name) {
    auto* label = new QLabel(text);
    label->setObjectName(name);
    label->setWordWrap(true);
    label->setMinimumWidth(380);
    return label;
}

}

MasterPasswordDialog::MasterPasswordDialog(const crypto::PasswordToken& token, QWidget* parent)
    : QDialog(parent), token_(token), isNew_(!token.Exists()) {
    setObjectName("MasterPasswordDialog");
    setWindowTitle(Lng(Text::VeloraMasterPassword));

    auto* icon = new QLabel;
    const int size = style()->pixelMetric(QStyle::PM_LargeIconSize);
    icon->setPixmap(QIcon::fromTheme("dialog-password").pixmap(size, size));

    password_ = new QLineEdit;
    password_->setObjectName("ePassword");
    password_->setEchoMode(QLineEdit::Password);
    message_ = MakeText({}, "lMessage");
    auto* show = new QCheckBox(Lng(NamedText::MasterPasswordShow));
    show->setObjectName("cbShow");

    auto* fields = new QFormLayout;
    fields->addRow(Lng(NamedText::MasterPasswordField), password_);
    if (isNew_) {
        repeated_ = new QLineEdit;
        repeated_->setObjectName("eRepeated");
        repeated_->setEchoMode(QLineEdit::Password);
        fields->addRow(Lng(NamedText::MasterPasswordRepeat), repeated_);
    }
    fields->addRow(QString(), show);

    auto* buttons = new QDialogButtonBox(QDialogButtonBox::Cancel);
    confirm_ = buttons->addButton(
        isNew_ ? Lng(NamedText::MasterPasswordCreate) : Lng(NamedText::MasterPasswordUnlock),
        QDialogButtonBox::AcceptRole);
    confirm_->setObjectName("bConfirm");

    auto* texts = new QVBoxLayout;
    texts->addWidget(MakeText(
        isNew_ ? Lng(Text::PleaseSetTheNewMaster) + "." : Lng(NamedText::MasterPasswordAsk), "lPrompt"));
    if (isNew_) texts->addWidget(MakeText(Lng(NamedText::MasterPasswordNewHint), "lHint"));
    texts->addSpacing(6);
    texts->addLayout(fields);
    texts->addWidget(message_);
    auto* top = new QHBoxLayout;
    top->setSpacing(16);
    top->addWidget(icon, 0, Qt::AlignTop);
    top->addLayout(texts, 1);
    auto* all = new QVBoxLayout(this);
    all->addLayout(top);
    all->addStretch();
    all->addWidget(buttons);
    confirm_->setDefault(true); // counts only inside the dialog

    connect(show, &QCheckBox::toggled, this, [this](bool plain) {
        for (QLineEdit* field : {password_, repeated_})
            if (field) field->setEchoMode(plain ? QLineEdit::Normal : QLineEdit::Password);
    });
    connect(password_, &QLineEdit::textChanged, this, &MasterPasswordDialog::CheckFields);
    if (repeated_) connect(repeated_, &QLineEdit::textChanged, this, &MasterPasswordDialog::CheckFields);
    connect(buttons, &QDialogButtonBox::accepted, this, &MasterPasswordDialog::Try);
    connect(buttons, &QDialogButtonBox::rejected, this, &QDialog::reject);
    CheckFields();
    password_->setFocus();
}

void MasterPasswordDialog::CheckFields() {
    const bool differ = repeated_ && repeated_->text() != password_->text();
    // Nothing is said against what is still being typed.
    const bool typing = differ && password_->text().startsWith(repeated_->text());
    message_->setText(differ && !typing ? Lng(NamedText::MasterPasswordDiffer) : QString());
    confirm_->setEnabled(!password_->text().isEmpty() && !differ);
}

void MasterPasswordDialog::Try() {
    std::string password = password_->text().toStdString();
    QApplication::setOverrideCursor(Qt::WaitCursor);
    auto key = isNew_ ? token_.Create(password) : token_.Open(password);
    QApplication::restoreOverrideCursor();
    Wipe(password);
    if (key) {
        key_ = std::move(*key);
        accept();
        return;
    }
    message_->setText(key.error().kind == ErrorKind::WrongKey  ? Lng(NamedText::MasterPasswordWrong)
                      : key.error().kind == ErrorKind::Damaged ? Lng(NamedText::MasterPasswordDamaged)
                                                               : QString::fromStdString(key.error().text));
    password_->selectAll();
    password_->setFocus();
}

}
