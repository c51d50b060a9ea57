#pragma once

#include <QString>

#include "core/UserPrompts.h"
#include "core/base/Result.h"
#include "core/platform/RequestQueue.h"

class QWidget;

namespace mailer {

// The buttons that a question can have.
enum class ButtonSet {
    Ok,
    OkCancel,
    AbortRetryIgnore,
    YesNoCancel,
    YesNo,
    RetryCancel,
    OkOwn,                 // OK and a button with the caller's caption, which counts as Yes
    OverwriteAppendCancel, // Ok, Yes, Cancel
    AbortSkipCancel,       // Abort, No, Cancel
    YesSkipCancel,         // Yes, No, Cancel
};
enum class ButtonResult { Ok, Cancel, Abort, Retry, Ignore, Yes, No };

struct ConfirmationText {
    QString caption; // the owner's own when empty
    QString text;
    ButtonSet buttons = ButtonSet::Ok;
    PromptIcon icon = PromptIcon::Question;
    int defaultButton = 0;
    QString ownButton = {}; // of ButtonSet::OkOwn
    QString checkText = {}; // of a check box below the text
};

// Asks and waits for the answer. Esc and closing give Cancel, whatever buttons there are, and leave `checked`
// as it was. Texts are shown as they are, never as markup.
ButtonResult ShowConfirmation(QWidget* owner, const ConfirmationText& question, bool* checked = nullptr);

void ShowMessage(QWidget* owner, const QString& text, PromptIcon icon = PromptIcon::Information);
// Shows the error's text, followed by its detail. A Cancelled error is not shown.
void ShowError(QWidget* owner, const Error& error);
// An error that the user can do something about: true when he chose `button`.
bool ShowErrorWithButton(QWidget* owner, const QString& text, const QString& button);

// The title of the window that a control stands in, or the program's name.
QString OwnerCaption(const QWidget* owner);

// The engine's questions, shown by the main thread, whose queue this is, over the window that the user works
// in. A question that can't be asked any more is answered by Cancel.
class WindowPrompts final : public UserPrompts {
public:
    explicit WindowPrompts(platform::RequestQueue& mainThread) : mainThread_(mainThread) {}
    using UserPrompts::Ask;
    Answer Ask(const Prompt& prompt, bool& checked) override;

private:
    platform::RequestQueue& mainThread_;
};

}
