#include "crypto/tokens/ui/TokenQuestions.h"

#include <QLabel>
#include <QLineEdit>
#include <QPointer>
#include <QPushButton>

#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "crypto/tokens/ui/TextNames.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/ProgressForm.h"

namespace mailer::tokens {

namespace {

using addrbook::MakeNote;
using addrbook::ToQt;

// A progress window may close at any time, and would take its dialogs with it.
QWidget* Owner() {
    QWidget* owner = ActiveOwner();
    while (qobject_cast<TProgressForm*>(owner)) owner = owner->parentWidget();
    return owner;
}

std::optional<std::string> EnterPin(const PinQuestion& question, const std::string& otherWay) {
    // The dialog is on the heap because its owner may be destroyed while it is open.
    const QPointer dialog = new OkCancelDialog(Owner(), "PinDialog", Lng(NamedText::TokenPinCaption));
    dialog->Add(MakeNote("lPrompt", ToQt(question.text)));
    auto* pin = addrbook::Named<QLineEdit>("ePin");
    pin->setEchoMode(QLineEdit::Password);
    pin->setAccessibleName(dialog->windowTitle());
    dialog->Add(pin);
    dialog->setMinimumWidth(420);
    pin->setVisible(!question.isOnReader);
    if (!otherWay.empty()) dialog->CancelButton().setText(ToQt(otherWay));
    QPushButton& ok = dialog->OkButton();
    ok.setEnabled(question.isOnReader);
    QObject::connect(pin, &QLineEdit::textChanged, &ok,
                     [&ok](const QString& text) { ok.setEnabled(!text.isEmpty()); });
    (question.isOnReader ? static_cast<QWidget*>(&ok) : pin)->setFocus();
    if (question.isLastTry) {
        // Shown only then, because the dialog makes OK the default when it opens.
        QMetaObject::invokeMethod(
            dialog, [dialog] { dialog->CancelButton().setDefault(true); }, Qt::QueuedConnection);
    }
    const bool isGiven = dialog->exec() == QDialog::Accepted && dialog;
    std::optional<std::string> entered = isGiven ? std::optional(pin->text().toStdString()) : std::nullopt;
    delete dialog;
    return entered;
}

}

std::optional<std::string> TokenQuestions::AskPin(const PinQuestion& question, std::stop_token stop) {
    return mainQueue_.Call([question, way = otherWay_] { return EnterPin(question, way); }, std::move(stop))
        .value_or(std::nullopt);
}

bool TokenQuestions::AskToPlugIn(const std::string& text, std::stop_token stop) {
    const Prompt question{.caption = {},
                          .text = text,
                          .buttons = otherWay_.empty() ? Buttons::RetryCancel : Buttons::OkOwn,
                          .icon = PromptIcon::Warning,
                          .preset = otherWay_.empty() ? Answer::Retry : Answer::Ok,
                          .checkText = {},
                          .ownButton = otherWay_};
    return mainQueue_
        .Call([question] { return ShowConfirmation(Owner(), question) == question.preset; }, std::move(stop))
        .value_or(false);
}

}
