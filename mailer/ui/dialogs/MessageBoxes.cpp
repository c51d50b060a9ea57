#include "ui/dialogs/MessageBoxes.h"

#include <QApplication>
#include <QCheckBox>
#include <QDialogButtonBox>
#include <QKeyEvent>
#include <QLabel>
#include <QMessageBox>
#include <QPointer>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QStyle>
#include <QVBoxLayout>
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

// A label breaks no word, so the end of a long address or file name would be outside the box.
QString BreakLongWords(const QString& text, const QFontMetrics& metrics, int width) {
    QString broken;
    int used = 0;
    for (const QChar c : text) {
        const int own = metrics.horizontalAdvance(c);
        if (c.isSpace() || (broken.endsWith(u'/') && !c.isDigit())) used = 0;
        used += own;
        if (used > width && !c.isLowSurrogate() && !c.isMark()) {
            broken += QChar(0x200B);
            used = own;
        }
        broken += c;
    }
    return broken;
}

// Shows only a part of a long text, of this size.
QScrollArea* MakeScrollable(QLabel* text, int width, int height) {
    auto* area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    area->setWidgetResizable(true);
    area->setWidget(text);
    area->setMinimumSize(width + area->verticalScrollBar()->sizeHint().width(), height);
    area->setMaximumHeight(height);
    return area;
}

// Puts the details above the text of a box that is complete otherwise. Whatever they contain, the text and
// the buttons below stay on the screen.
void ArrangeText(QMessageBox& box, QString details) {
    auto* label = box.findChild<QLabel*>(QStringLiteral("qt_msgbox_label"));
    auto* buttons = box.findChild<QDialogButtonBox*>();
    if (!label || !buttons) return;
    const QFontMetrics metrics = label->fontMetrics();
    const QSize space = box.screen()->availableSize();
    const int line = metrics.lineSpacing();
    // Qt cuts a box off that is wider than this.
    const int widestBox = space.width() <= 1024 ? space.width() : std::min(space.width() - 480, 1000);
    const int widest = widestBox - box.style()->pixelMetric(QStyle::PM_MessageBoxIconSize) - 5 * line;
    box.setText(BreakLongWords(box.text(), metrics, widest - line));
    details = BreakLongWords(details, metrics, widest - line);
    const auto sizeOf = [&](const QString& text) {
        return text.isEmpty() ? QSize()
                              : metrics.boundingRect(0, 0, widest - line, 0, Qt::TextWordWrap, text).size();
    };
    const QSize textSize = sizeOf(label->text());
    int free = space.height() - box.style()->pixelMetric(QStyle::PM_TitleBarHeight) -
               buttons->sizeHint().height() - 6 * line;
    if (box.checkBox()) free -= box.checkBox()->sizeHint().height() + line;
    if (details.isEmpty() && textSize.height() <= free) return;

    const int width = std::min(std::max(textSize.width(), sizeOf(details).width()) + line, widest);
    auto* column = new QWidget;
    delete box.layout()->replaceWidget(label, column);
    auto* rows = new QVBoxLayout(column);
    rows->setContentsMargins(0, 0, 0, 0);
    rows->setSpacing(line);
    const auto heightOf = [width](QLabel* text) {
        text->setWordWrap(true);
        return text->heightForWidth(width);
    };
    const auto add = [&](QLabel* text, int height, int shown) -> QScrollArea* {
        if (shown < height) {
            QScrollArea* area = MakeScrollable(text, width, shown);
            rows->addWidget(area);
            return area;
        }
        text->setFixedSize(width, height);
        rows->addWidget(text);
        return nullptr;
    };
    const int textHeight = heightOf(label);
    int shownText = std::min(textHeight, free);
    if (!details.isEmpty()) {
        auto* above = new QLabel(column);
        above->setObjectName("lDetails");
        above->setTextFormat(Qt::PlainText);
        above->setText(details);
        above->setTextInteractionFlags(label->textInteractionFlags());
        above->setContentsMargins(label->contentsMargins());
        above->setAlignment(Qt::AlignTop | Qt::AlignLeft);
        const int height = heightOf(above);
        shownText = std::max(std::min(textHeight, free - std::min(height, 4 * line)), line);
        add(above, height, std::min(height, std::max(free - shownText, line)));
    }
    QScrollArea* area = add(label, textHeight, shownText);
    // The question is at the end. A message is read from its beginning.
    if (area && buttons->buttons().size() > 1)
        QObject::connect(area->verticalScrollBar(), &QScrollBar::rangeChanged, area->verticalScrollBar(),
                         [bar = area->verticalScrollBar()](int, int last) { bar->setValue(last); });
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

    ArrangeText(*box, QString::fromStdString(question.details));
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
