#include "ui/dialogs/MessageBoxes.h"

#include <QApplication>
#include <QCheckBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLayout>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "core/Product.h"
#include "core/Texts.h"

namespace mailer {

namespace {

struct Button {
    std::optional<TextId> caption; // none: the caller's
    Answer result;
    QMessageBox::ButtonRole role;
};

constexpr Button kOk{Text::OK, Answer::Ok, QMessageBox::AcceptRole};
constexpr Button kCancel{Text::Cancel, Answer::Cancel, QMessageBox::RejectRole};
constexpr Button kYes{Text::YesButton, Answer::Yes, QMessageBox::YesRole};
constexpr Button kNo{Text::NoButton, Answer::No, QMessageBox::NoRole};
constexpr Button kAbort{Text::Abort, Answer::Abort, QMessageBox::DestructiveRole};
constexpr Button kRetry{Text::Retry, Answer::Retry, QMessageBox::AcceptRole};
constexpr Button kIgnore{Text::Ignore, Answer::Ignore, QMessageBox::AcceptRole};
constexpr Button kSkip{Text::Skip, Answer::No, QMessageBox::NoRole};

std::vector<Button> ButtonsOf(Buttons set) {
    switch (set) {
        case Buttons::Ok:
            return {kOk};
        case Buttons::OkCancel:
            return {kOk, kCancel};
        case Buttons::AbortRetryIgnore:
            return {kAbort, kRetry, kIgnore};
        case Buttons::YesNoCancel:
            return {kYes, kNo, kCancel};
        case Buttons::YesNo:
            return {kYes, kNo};
        case Buttons::RetryCancel:
            return {kRetry, kCancel};
        case Buttons::OkOwn:
            return {kOk, {std::nullopt, Answer::Yes, QMessageBox::ActionRole}};
        case Buttons::OverwriteAppendCancel:
            return {{Text::OverwriteButton, Answer::Ok, QMessageBox::AcceptRole},
                    {Text::Append, Answer::Yes, QMessageBox::AcceptRole},
                    kCancel};
        case Buttons::AbortSkipCancel:
            return {kAbort, kSkip, kCancel};
        case Buttons::YesSkipCancel:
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

std::function<void(PromptIcon)> playSound;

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

// Otherwise the buttons below a long list would be outside the screen. Call this when the box is complete.
void ScrollLongText(QMessageBox& box) {
    auto* label = box.findChild<QLabel*>(QStringLiteral("qt_msgbox_label"));
    if (!label) return;
    const QSize limit = box.screen()->availableSize() / 2;
    const int width = std::min(label->sizeHint().width(), limit.width());
    const QRect text = label->fontMetrics().boundingRect(0, 0, width, 0, Qt::TextWordWrap, label->text());
    if (text.height() <= limit.height()) return;
    auto* area = new QScrollArea;
    delete box.layout()->replaceWidget(label, area);
    area->setFrameShape(QFrame::NoFrame);
    area->setWidgetResizable(true);
    area->setWidget(label);
    area->setMinimumSize(width + area->verticalScrollBar()->sizeHint().width(), limit.height());
}

}

QWidget* ActiveOwner() {
    if (QWidget* modal = QApplication::activeModalWidget()) return modal;
    // A dialog that has just closed can still be the active window. It is about to be deleted, and would take
    // a new child dialog with it.
    QWidget* window = QApplication::activeWindow();
    while (window && !window->isVisible())
        window = window->parentWidget() ? window->parentWidget()->window() : nullptr;
    return window;
}

QString OwnerCaption(const QWidget* owner) {
    const QString title = owner ? owner->window()->windowTitle() : QString();
    return title.isEmpty() ? QString::fromUtf8(kProductName.data(), kProductName.size()) : title;
}

Answer ShowConfirmation(QWidget* owner, const Prompt& question, bool* checked) {
    // The window may go while its question is open, and takes the box with it.
    QPointer<Box> box = new Box(owner);
    box->setObjectName("ConfirmationDlg");
    box->setWindowTitle(question.caption.empty() ? OwnerCaption(owner)
                                                 : QString::fromStdString(question.caption));
    box->setIcon(IconOf(question.icon));
    box->setTextFormat(Qt::PlainText);
    box->setText(QString::fromStdString(question.text));

    std::vector<std::pair<QPushButton*, Answer>> buttons;
    for (const Button& button : ButtonsOf(question.buttons)) {
        const QString caption =
            QString::fromStdString(button.caption ? GetLng(*button.caption) : question.ownButton);
        buttons.emplace_back(box->addButton(caption, button.role), button.result);
        buttons.back().first->setObjectName(QString("b%1").arg(buttons.size()));
        if (buttons.size() == 1 || button.result == question.preset)
            box->setDefaultButton(buttons.back().first);
    }
    auto* check =
        question.checkText.empty() ? nullptr : new QCheckBox(QString::fromStdString(question.checkText));
    if (check) {
        check->setObjectName("CBox");
        check->setChecked(checked && *checked);
        box->setCheckBox(check);
    }

    ScrollLongText(*box);
    if (playSound) playSound(question.icon);
    box->exec();
    if (!box) return Answer::Cancel;
    box->deleteLater();
    for (const auto& [button, result] : buttons)
        if (box->clickedButton() == button) {
            if (check && checked && result != Answer::Cancel) *checked = check->isChecked();
            return result;
        }
    return Answer::Cancel;
}

void SetMessageBoxSounds(std::function<void(PromptIcon)> play) { playSound = std::move(play); }

void ShowMessage(QWidget* owner, const QString& text, PromptIcon icon) {
    ShowConfirmation(owner, {.text = text.toStdString(), .icon = icon});
}

void ShowError(QWidget* owner, const Error& error) {
    if (error.kind == ErrorKind::Cancelled) return;
    const std::string text = error.detail.empty() ? error.text : error.text + "\n\n" + error.detail;
    ShowMessage(owner, QString::fromStdString(text), PromptIcon::Error);
}

namespace {

std::pair<Answer, bool> AskHere(const Prompt& prompt, bool checked) {
    const Answer answer = ShowConfirmation(ActiveOwner(), prompt, &checked);
    return {answer, checked};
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
