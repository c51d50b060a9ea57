#include "ui/dialogs/OkCancelDialog.h"

#include <QCloseEvent>
#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QPushButton>
#include <QScopedValueRollback>
#include <QVBoxLayout>

#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/RunningDialogs.h"

namespace mailer {

OkCancelDialog::OkCancelDialog(QWidget* owner, const char* name, const QString& title)
    : QDialog(owner),
      content_(new QVBoxLayout),
      buttons_(new QDialogButtonBox),
      ok_(buttons_->addButton(Lng(Text::OkButton), QDialogButtonBox::AcceptRole)) {
    setObjectName(name);
    setWindowTitle(title);
    ok_->setObjectName("bOK");
    buttons_->addButton(Lng(Text::Cancel), QDialogButtonBox::RejectRole)->setObjectName("bCancel");
    // The second click of a double click arrives while the work of the first one shows its progress.
    connect(buttons_, &QDialogButtonBox::accepted, this, [this, isAccepting = false]() mutable {
        if (isAccepting) return;
        const QScopedValueRollback accepting(isAccepting, true);
        accept();
    });
    connect(buttons_, &QDialogButtonBox::rejected, this, &QDialog::reject);
    (new QVBoxLayout(this))->addLayout(content_, 1);
}

OkCancelDialog::~OkCancelDialog() { delete buttons_; }

void OkCancelDialog::Add(QWidget* widget, int stretch) { content_->addWidget(widget, stretch); }

QPushButton& OkCancelDialog::CancelButton() const { return *buttons_->findChild<QPushButton*>("bCancel"); }

bool OkCancelDialog::Run() { return RunLocalDialog(*this); }

// The buttons are added last, so that they come last in the tab order.
void OkCancelDialog::setVisible(bool visible) {
    if (visible && !buttons_->parent()) {
        layout()->addWidget(buttons_);
        ok_->setDefault(true);
    }
    QDialog::setVisible(visible);
}

QPushButton& OkCancelDialog::AddButton(const char* name, const QString& caption,
                                       std::function<void()> action) {
    QPushButton* button = buttons_->addButton(caption, QDialogButtonBox::ResetRole);
    button->setObjectName(name);
    button->setAutoDefault(false);
    connect(button, &QPushButton::clicked, this, std::move(action));
    return *button;
}

void OkCancelDialog::accept() {
    if (!canAccept || canAccept()) QDialog::accept();
}

void OkCancelDialog::keyPressEvent(QKeyEvent* event) {
    if (!event->matches(QKeySequence::Cancel) || MayDiscard()) QDialog::keyPressEvent(event);
}

void OkCancelDialog::closeEvent(QCloseEvent* event) {
    // On Wayland, the close button's event is not spontaneous. After Yes, the dialog is hidden already.
    const bool staysOpen = !MayDiscard() && isVisible();
    staysOpen ? event->ignore() : QDialog::closeEvent(event);
}

bool OkCancelDialog::MayDiscard() {
    const QString question = unsavedQuestion && ok_->isEnabled() ? unsavedQuestion() : QString();
    if (question.isEmpty()) return true;
    const Answer answer = ShowConfirmation(this, {.text = question.toStdString(),
                                                  .buttons = Buttons::YesNoCancel,
                                                  .icon = PromptIcon::Question,
                                                  .preset = Answer::Yes});
    if (answer == Answer::Yes) accept();
    return answer == Answer::No;
}

}
