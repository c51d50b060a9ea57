#include "app/MasterPasswordDialog.h"

#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QEventLoop>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QVBoxLayout>
#include <future>

#include "app/TextNames.h"
#include "core/Ascii.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/PasswordLayout.h"

namespace mailer {

namespace {

QLabel* MakeText(const QString& text, const char* name) {
    auto* label = new QLabel(text);
    label->setObjectName(name);
    label->setTextFormat(Qt::PlainText);
    label->setWordWrap(true);
    label->setMinimumWidth(380);
    return label;
}

}

MasterPasswordDialog::MasterPasswordDialog(const crypto::PasswordToken& token, Purpose purpose,
                                           QWidget* parent)
    : QDialog(parent),
      token_(token),
      changes_(purpose == Purpose::Change),
      isNew_(changes_ || !token.Exists()) {
    setObjectName("MasterPasswordDialog");
    setWindowTitle(Lng(Text::VeloraMasterPassword));

    auto* fields = new QFormLayout;
    const auto addField = [&](TextId caption, const char* name) {
        auto* field = new QLineEdit;
        field->setObjectName(name);
        field->setEchoMode(QLineEdit::Password);
        fields->addRow(Lng(caption), field);
        connect(field, &QLineEdit::textChanged, this, &MasterPasswordDialog::CheckFields);
        return field;
    };
    if (changes_) old_ = addField(NamedText::MasterPasswordOld, "eOld");
    password_ =
        addField(changes_ ? NamedText::MasterPasswordNewField : NamedText::MasterPasswordField, "ePassword");
    if (isNew_) repeated_ = addField(NamedText::MasterPasswordRepeat, "eRepeated");
    message_ = MakeText({}, "lMessage");
    auto* show = new QCheckBox(Lng(NamedText::MasterPasswordShow));
    show->setObjectName("cbShow");

    fields->addRow(QString(), show);

    buttons_ = new QDialogButtonBox(QDialogButtonBox::Cancel);
    confirm_ = buttons_->addButton(Lng(changes_ ? NamedText::MasterPasswordChange
                                       : isNew_ ? NamedText::MasterPasswordCreate
                                                : NamedText::MasterPasswordUnlock),
                                   QDialogButtonBox::AcceptRole);
    confirm_->setObjectName("bConfirm");

    texts_ = new QVBoxLayout;
    texts_->addWidget(MakeText(
        isNew_ ? Lng(Text::PleaseSetTheNewMaster) + "." : Lng(NamedText::MasterPasswordAsk), "lPrompt"));
    if (isNew_)
        texts_->addWidget(MakeText(
            Lng(changes_ ? NamedText::MasterPasswordChangeHint : NamedText::MasterPasswordNewHint), "lHint"));
    texts_->addSpacing(6);
    texts_->addLayout(fields);
    texts_->addWidget(message_);
    LayOutPasswordDialog(*this, texts_, buttons_);
    confirm_->setDefault(true); // counts only inside the dialog

    connect(show, &QCheckBox::toggled, this, [this](bool plain) {
        for (QLineEdit* field : {old_, password_, repeated_})
            if (field) field->setEchoMode(plain ? QLineEdit::Normal : QLineEdit::Password);
    });
    connect(buttons_, &QDialogButtonBox::accepted, this, &MasterPasswordDialog::Try);
    connect(buttons_, &QDialogButtonBox::rejected, this, &QDialog::reject);
    CheckFields();
    (old_ ? old_ : password_)->setFocus();
}

void MasterPasswordDialog::Warn(const QString& text) { texts_->insertWidget(0, MakeText(text, "lWarning")); }

void MasterPasswordDialog::OfferToken() {
    auto* use = buttons_->addButton(Lng(NamedText::MasterTokenTryAgain), QDialogButtonBox::ActionRole);
    use->setObjectName("bUseToken");
    use->setAutoDefault(false); // Enter confirms the password.
    connect(use, &QPushButton::clicked, this, [this] {
        if (!isWorking_) done(kUseToken);
    });
}

void MasterPasswordDialog::CheckFields() {
    const bool differ = repeated_ && repeated_->text() != password_->text();
    // Nothing is said against what is still being typed.
    const bool typing = differ && password_->text().startsWith(repeated_->text());
    message_->setText(differ && !typing ? Lng(NamedText::MasterPasswordDiffer) : QString());
    confirm_->setEnabled(!password_->text().isEmpty() && !differ && !(old_ && old_->text().isEmpty()));
}

void MasterPasswordDialog::reject() {
    if (!isWorking_) QDialog::reject();
}

// Deriving a key takes long on purpose, so another thread does it. Only the user's input waits meanwhile.
Status MasterPasswordDialog::Open(std::string& password) {
    using Key = std::shared_ptr<const crypto::MasterKey>;
    std::string old = old_ ? old_->text().toStdString() : std::string();
    const auto work = [&]() -> Result<Key> {
        if (!changes_) return isNew_ ? token_.Create(password) : token_.Open(password);
        const Status changed = token_.ChangePassword(old, password);
        return changed ? Result<Key>(Key()) : changed.error();
    };
    QEventLoop events;
    std::future<Result<Key>> working = std::async(std::launch::async, [&] {
        Result<Key> key = work();
        QMetaObject::invokeMethod(&events, &QEventLoop::quit, Qt::QueuedConnection);
        return key;
    });
    isWorking_ = true;
    events.exec(QEventLoop::ExcludeUserInputEvents);
    const Result<Key> key = working.get();
    isWorking_ = false;
    Wipe(old);
    if (!key) return key.error();
    key_ = *key;
    return {};
}

void MasterPasswordDialog::Try() {
    if (isWorking_) return;
    std::string password = password_->text().toStdString();
    QApplication::setOverrideCursor(Qt::WaitCursor);
    const Status done = Open(password);
    QApplication::restoreOverrideCursor();
    Wipe(password);
    if (done) return accept();
    message_->setText(done.error().kind == ErrorKind::WrongKey  ? Lng(NamedText::MasterPasswordWrong)
                      : done.error().kind == ErrorKind::Damaged ? Lng(NamedText::MasterPasswordDamaged)
                                                                : QString::fromStdString(done.error().text));
    QLineEdit* wrong = old_ ? old_ : password_;
    wrong->selectAll();
    wrong->setFocus();
}

}
