#include "secure/ui/SecureQuestions.h"

#include <QApplication>
#include <QLabel>
#include <QLineEdit>
#include <QPointer>

#include "addrbook/ui/forms/Forms.h"
#include "secure/ui/TextNames.h"
#include "ui/dialogs/ChoiceQuestion.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/dialogs/SecretQuestion.h"
#include "ui/dialogs/Unanswered.h"

namespace mailer::secure {

namespace {

using addrbook::ToQt;

constexpr char kWaitingName[] = "SecureWaiting";

// A waiting window may close at any time, and would take its dialogs with it.
QWidget* Owner() {
    QWidget* owner = ActiveOwner();
    return owner && owner->objectName() == kWaitingName ? owner->parentWidget() : owner;
}

std::optional<std::string> EnterPassword(const std::string& text) {
    // The dialog is on the heap because its owner may be destroyed while it is open.
    const QPointer dialog =
        new OkCancelDialog(Owner(), "PassphraseDialog", Lng(NamedText::SecPassphraseCaption));
    auto* field = addrbook::Named<QLineEdit>("ePassphrase");
    field->setEchoMode(QLineEdit::Password);
    field->setAccessibleName(dialog->windowTitle());
    field->setMinimumWidth(field->fontMetrics().averageCharWidth() * 56);
    dialog->Add(addrbook::MakeNote("lPrompt", ToQt(text)));
    dialog->Add(field);
    field->setFocus();
    CancelIfUnanswered(*dialog);
    const bool isGiven = dialog->exec() == QDialog::Accepted && dialog;
    std::optional<std::string> passphrase =
        isGiven ? std::optional(field->text().toStdString()) : std::nullopt;
    delete dialog;
    return passphrase;
}

}

std::optional<std::string> SecureQuestions::AskPassphrase(const std::string& text, std::stop_token stop) {
    auto turn = BeginSecretQuestion(stop);
    if (!turn) return std::nullopt;
    std::optional<std::string> passphrase =
        mainQueue_.Call([turn = std::move(turn), text] { return EnterPassword(text); }, stop)
            .value_or(std::nullopt);
    if (!passphrase) quietUntil_ = clock_.Steady() + std::chrono::minutes(1);
    return passphrase;
}

bool SecureQuestions::Confirm(const std::string& text, std::stop_token stop) {
    return mainQueue_.Call([text] { return addrbook::Confirm(Owner(), text, Buttons::YesNo); }, stop)
        .value_or(false);
}

namespace {

ChoiceQuestion MakeQuestion(const std::string& text, const std::vector<std::string>& choices) {
    constexpr qsizetype kMaxChoices = 6;
    ChoiceQuestion question{
        .name = "ChooseKey", .caption = OwnerCaption(Owner()), .text = ToQt(text), .choices = {}};
    for (const std::string& each : choices)
        if (question.choices.size() < kMaxChoices) question.choices.append(ToQt(each).replace(u'&', "&&"));
    return question;
}

}

std::optional<std::size_t> SecureQuestions::Choose(const std::string& text,
                                                   const std::vector<std::string>& choices,
                                                   std::stop_token stop) {
    const auto ask = [text, choices]() -> std::optional<std::size_t> {
        if (choices.size() > 1) return AskWithChoices(Owner(), MakeQuestion(text, choices));
        const bool isAgreed = addrbook::Confirm(Owner(), text, Buttons::YesNo, choices.at(0));
        return isAgreed ? std::optional<std::size_t>(0) : std::nullopt;
    };
    return mainQueue_.Call(ask, stop).value_or(std::nullopt);
}

std::optional<std::size_t> SecureQuestions::ChooseOne(const std::string& text,
                                                      const std::vector<std::string>& choices, bool& isAlways,
                                                      std::stop_token stop) {
    using Answer = std::pair<std::optional<std::size_t>, bool>;
    const auto ask = [text, choices] {
        Answer answer;
        ChoiceQuestion question = MakeQuestion(text, choices);
        question.isAlways = &answer.second;
        question.alwaysText = Lng(NamedText::SecAlwaysUse);
        answer.first = AskWithChoices(Owner(), question);
        return answer;
    };
    const Answer answer = mainQueue_.Call(ask, stop).value_or(Answer());
    isAlways = answer.second;
    return answer.first;
}

std::shared_ptr<void> SecureQuestions::ShowWaiting(const std::string& text, std::stop_source stop) {
    const auto form = std::make_shared<QPointer<TProgressForm>>(); // used on the main thread only
    mainQueue_.Post([form, text, stop] {
        // The work may already have a window of its own with a Cancel button.
        if (qobject_cast<TProgressForm*>(QApplication::activeModalWidget())) return;
        *form = CreateProgressForm(Owner(), {}, ToQt(text), 0, TProgressForm::Cancel::Allowed);
        (*form)->setObjectName(kWaitingName);
        (*form)->setAttribute(Qt::WA_ShowWithoutActivating);
        QObject::connect(*form, &TProgressForm::Cancelled,
                         [source = stop]() mutable { source.request_stop(); });
        (*form)->show();
    });
    return {nullptr, [form, &queue = mainQueue_](void*) {
                queue.Post([form] {
                    if (*form) (*form)->Finish();
                });
            }};
}

}
