#include "ui/dialogs/MessageBoxes.h"

#include <QApplication>
#include <QCheckBox>
#include <QKeyEvent>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <optional>
#include <utility>
#include <vector>

#include "core/Product.h"
#include "core/Texts.h"

namespace mailer {

namespace {

struct Button {
    std::optional<TextId> caption; // none: the caller's
    ButtonResult result;
    QMessageBox::ButtonRole role;
};

constexpr Button kOk{Text::OK, ButtonResult::Ok, QMessageBox::AcceptRole};
constexpr Button kCancel{Text::Cancel, ButtonResult::Cancel, QMessageBox::RejectRole};
constexpr Button kYes{Text::YesButton, ButtonResult::Yes, QMessageBox::YesRole};
constexpr Button kNo{Text::NoButton, ButtonResult::No, QMessageBox::NoRole};
constexpr Button kAbort{Text::Abort, ButtonResult::Abort, QMessageBox::DestructiveRole};
constexpr Button kRetry{Text::Retry, ButtonResult::Retry, QMessageBox::AcceptRole};
constexpr Button kIgnore{Text::Ignore, ButtonResult::Ignore, QMessageBox::AcceptRole};
constexpr Button kSkip{Text::Skip, ButtonResult::No, QMessageBox::NoRole};

std::vector<Button> ButtonsOf(ButtonSet set) {
    switch (set) {
        case ButtonSet::Ok:
            return {kOk};
        case ButtonSet::OkCancel:
            return {kOk, kCancel};
        case ButtonSet::AbortRetryIgnore:
            return {kAbort, kRetry, kIgnore};
        case ButtonSet::YesNoCancel:
            return {kYes, kNo, kCancel};
        case ButtonSet::YesNo:
            return {kYes, kNo};
        case ButtonSet::RetryCancel:
            return {kRetry, kCancel};
        case ButtonSet::OkOwn:
            return {kOk, {std::nullopt, ButtonResult::Yes, QMessageBox::ActionRole}};
        case ButtonSet::OverwriteAppendCancel:
            return {{Text::OverwriteButton, ButtonResult::Ok, QMessageBox::AcceptRole},
                    {Text::Append, ButtonResult::Yes, QMessageBox::AcceptRole},
                    kCancel};
        case ButtonSet::AbortSkipCancel:
            return {kAbort, kSkip, kCancel};
        case ButtonSet::YesSkipCancel:
            return {kYes, kSkip, kCancel};
    }
    return {kOk};
}

QMessageBox::Icon IconOf(PromptIcon icon) {
    switch (icon) {
        case PromptIcon::Question:
            return QMessageBox::Question;
        case PromptIcon::Warning:
            return QMessageBox::Warning;
        case PromptIcon::Error:
            return QMessageBox::Critical;
        default:
            return QMessageBox::Information;
    }
}

// Qt's box takes Esc for one of its buttons, or ignores it; here it is no answer.
class Box final : public QMessageBox {
public:
    using QMessageBox::QMessageBox;

protected:
    void keyPressEvent(QKeyEvent* event) override {
        event->matches(QKeySequence::Cancel) ? done(0) : QMessageBox::keyPressEvent(event);
    }
    void closeEvent(QCloseEvent* event) override { QDialog::closeEvent(event); }
};

}

QString OwnerCaption(const QWidget* owner) {
    const QString title = owner ? owner->window()->windowTitle() : QString();
    return title.isEmpty() ? QString::fromUtf8(kProductName.data(), kProductName.size()) : title;
}

ButtonResult ShowConfirmation(QWidget* owner, const ConfirmationText& question, bool* checked) {
    // The window may go while its question is open, and takes the box with it.
    QPointer<Box> box = new Box(owner);
    box->setObjectName("ConfirmationDlg");
    box->setWindowTitle(question.caption.isEmpty() ? OwnerCaption(owner) : question.caption);
    box->setIcon(IconOf(question.icon));
    box->setTextFormat(Qt::PlainText);
    box->setText(question.text);

    std::vector<std::pair<QPushButton*, ButtonResult>> buttons;
    for (const Button& button : ButtonsOf(question.buttons)) {
        const QString caption =
            button.caption ? QString::fromStdString(GetLng(*button.caption)) : question.ownButton;
        buttons.emplace_back(box->addButton(caption, button.role), button.result);
        buttons.back().first->setObjectName(QString("b%1").arg(buttons.size()));
        if (int(buttons.size()) == question.defaultButton + 1) box->setDefaultButton(buttons.back().first);
    }
    auto* check = question.checkText.isEmpty() ? nullptr : new QCheckBox(question.checkText);
    if (check) {
        check->setObjectName("CBox");
        check->setChecked(checked && *checked);
        box->setCheckBox(check);
    }

    box->exec();
    if (!box) return ButtonResult::Cancel;
    box->deleteLater();
    for (const auto& [button, result] : buttons)
        if (box->clickedButton() == button) {
            if (check && checked && result != ButtonResult::Cancel) *checked = check->isChecked();
            return result;
        }
    return ButtonResult::Cancel;
}

void ShowMessage(QWidget* owner, const QString& text, PromptIcon icon) {
    ShowConfirmation(owner, {.text = text, .icon = icon});
}

void ShowError(QWidget* owner, const Error& error) {
    if (error.kind == ErrorKind::Cancelled) return;
    const std::string text = error.detail.empty() ? error.text : error.text + "\n\n" + error.detail;
    ShowMessage(owner, QString::fromStdString(text), PromptIcon::Error);
}

bool ShowErrorWithButton(QWidget* owner, const QString& text, const QString& button) {
    return ShowConfirmation(
               owner,
               {.text = text, .buttons = ButtonSet::OkOwn, .icon = PromptIcon::Error, .ownButton = button}) ==
           ButtonResult::Yes;
}

namespace {

std::pair<Answer, bool> AskHere(const Prompt& prompt, bool checked) {
    ConfirmationText question;
    question.caption = QString::fromStdString(prompt.caption);
    question.text = QString::fromStdString(prompt.text);
    question.icon = prompt.icon;
    question.checkText = QString::fromStdString(prompt.checkText);
    switch (prompt.buttons) {
        case Buttons::Ok:
            question.buttons = ButtonSet::Ok;
            break;
        case Buttons::OkCancel:
            question.buttons = ButtonSet::OkCancel;
            break;
        case Buttons::YesNo:
            question.buttons = ButtonSet::YesNo;
            break;
        case Buttons::YesNoCancel:
            question.buttons = ButtonSet::YesNoCancel;
            break;
    }
    const auto answerOf = [](ButtonResult result) {
        switch (result) {
            case ButtonResult::Ok:
                return Answer::Ok;
            case ButtonResult::Yes:
                return Answer::Yes;
            case ButtonResult::No:
                return Answer::No;
            default:
                return Answer::Cancel;
        }
    };
    const std::vector<Button> buttons = ButtonsOf(question.buttons);
    for (std::size_t i = 0; i < buttons.size(); ++i)
        if (answerOf(buttons[i].result) == prompt.preset) question.defaultButton = static_cast<int>(i);

    QWidget* owner = QApplication::activeModalWidget();
    const ButtonResult result =
        ShowConfirmation(owner ? owner : QApplication::activeWindow(), question, &checked);
    return {answerOf(result), checked};
}

}

Answer WindowPrompts::Ask(const Prompt& prompt, bool& checked) {
    // A copy, since a caller that stops waiting leaves while the box is open.
    const auto answer = mainThread_.Call([prompt = prompt, box = checked] { return AskHere(prompt, box); });
    if (!answer) return Answer::Cancel;
    checked = answer->second;
    return answer->first;
}

}
