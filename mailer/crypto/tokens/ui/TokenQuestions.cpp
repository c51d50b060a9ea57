#include "crypto/tokens/ui/TokenQuestions.h"

#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <QTimer>

#include "addrbook/ui/forms/Forms.h"
#include "core/Ascii.h"
#include "core/platform/TimeLimit.h"
#include "crypto/tokens/ui/TextNames.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/dialogs/SecretQuestion.h"
#include "ui/dialogs/Unanswered.h"

namespace mailer::tokens {

namespace {

using addrbook::MakeNote;
using addrbook::ToQt;

constexpr std::chrono::seconds kSearchInterval{1};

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
    CancelIfUnanswered(*dialog);
    const bool isGiven = dialog->exec() == QDialog::Accepted && dialog;
    std::optional<std::string> entered = isGiven ? std::optional(pin->text().toStdString()) : std::nullopt;
    delete dialog;
    return entered;
}

// Returns the open question with this text, or null.
QMessageBox* FindQuestion(const std::string& text) {
    for (QWidget* each : QApplication::topLevelWidgets())
        if (auto* box = qobject_cast<QMessageBox*>(each);
            box && box->isVisible() && box->text() == ToQt(text))
            return box;
    return nullptr;
}

Answer Ask(const Prompt& question) {
    QTimer::singleShot(0, [text = question.text] {
        if (QMessageBox* box = FindQuestion(text)) CancelIfUnanswered(*box);
    });
    return ShowConfirmation(Owner(), question);
}

}

std::optional<std::string> TokenQuestions::AskPin(const PinQuestion& question, std::stop_token stop) {
    auto turn = BeginSecretQuestion(stop);
    if (!turn) return std::nullopt;
    return mainQueue_
        .Call([turn = std::move(turn), question, way = otherWay_] { return EnterPin(question, way); },
              std::move(stop))
        .value_or(std::nullopt);
}

bool TokenQuestions::AskToPlugIn(const std::string& text, const Token& token, std::stop_token stop) {
    const Prompt question{.caption = {},
                          .text = text,
                          .buttons = otherWay_.empty() ? Buttons::RetryCancel : Buttons::OkOwn,
                          .icon = PromptIcon::Warning,
                          .preset = otherWay_.empty() ? Answer::Retry : Answer::Ok,
                          .checkText = {},
                          .ownButton = otherWay_};
    const platform::Thread search("token search", [&](const std::stop_token& answered) {
        while (platform::PauseFor(kSearchInterval, answered))
            if (IsPresent(token, answered))
                mainQueue_.Post([text] {
                    if (const QMessageBox* box = FindQuestion(text)) box->defaultButton()->click();
                });
    });
    return mainQueue_.Call([question] { return Ask(question) == question.preset; }, std::move(stop))
        .value_or(false);
}

bool TokenQuestions::AskToTryAgain(const std::string& text, std::stop_token stop) {
    const Prompt question{.caption = {},
                          .text = text + "\n\n" + GetLng(NamedText::TokenAskTryAgain),
                          .buttons = Buttons::YesNo,
                          .icon = PromptIcon::Warning,
                          .preset = Answer::No,
                          .checkText = {},
                          .ownButton = {}};
    return mainQueue_.Call([question] { return Ask(question) == Answer::Yes; }, std::move(stop))
        .value_or(false);
}

std::shared_ptr<void> TokenQuestions::ShowSilence(std::function<void()> cancel) {
    if (!otherWay_.empty()) return {};                          // The start offers that way by itself.
    const auto box = std::make_shared<QPointer<QMessageBox>>(); // for the main thread
    mainQueue_.Post([box, cancel = std::move(cancel)] {
        *box = new QMessageBox(QMessageBox::Information, OwnerCaption(nullptr), Lng(NamedText::TokenWaiting),
                               QMessageBox::Cancel, Owner());
        (*box)->setObjectName("TokenSilent");
        (*box)->setAttribute(Qt::WA_DeleteOnClose);
        QObject::connect(*box, &QDialog::finished, cancel);
        CancelIfUnanswered(**box);
        (*box)->open();
    });
    return {nullptr, [&queue = mainQueue_, box](void*) {
                queue.Post([box] {
                    if (!*box) return;
                    QObject::disconnect(*box, &QDialog::finished, nullptr, nullptr);
                    (*box)->close();
                });
            }};
}

}
