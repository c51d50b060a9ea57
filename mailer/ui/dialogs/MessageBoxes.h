#pragma once

#include <QString>
#include <functional>

#include "core/UserPrompts.h"
#include "core/base/Result.h"
#include "core/platform/RequestQueue.h"

class QWidget;

namespace mailer {

// Shows a question and returns the answer. Esc and closing the box return Cancel, whatever the buttons are,
// and leave `checked` unchanged. Texts are shown literally, never as markup.
Answer ShowConfirmation(QWidget* owner, const Prompt& question, bool* checked = nullptr);

// Sets what plays the sound of a message box with that icon, when it appears. An empty function plays none.
void SetMessageBoxSounds(std::function<void(PromptIcon)> play);

void ShowMessage(QWidget* owner, const QString& text, PromptIcon icon = PromptIcon::Information);
// Shows the error's text, followed by its detail. A Cancelled error is not shown.
void ShowError(QWidget* owner, const Error& error);

// Returns the window that the user is working in, as the owner for a dialog. May be null.
QWidget* ActiveOwner();

// Returns the title of the window that contains a control, or the program's name.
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
