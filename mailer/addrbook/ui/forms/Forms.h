#pragma once

#include <QString>
#include <functional>
#include <initializer_list>
#include <stop_token>
#include <string>

#include "core/UserPrompts.h"
#include "core/base/Result.h"
#include "core/base/TextId.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/OkCancelDialog.h"

class QComboBox;
class QFormLayout;
class QLabel;
class QPushButton;

namespace mailer::addrbook {

inline QString ToQt(const std::string& text) { return QString::fromStdString(text); }

// Creates a control with its component name.
template <class Control, class... Arguments>
Control* Named(const char* name, Arguments&&... arguments) {
    auto* control = new Control(std::forward<Arguments>(arguments)...);
    control->setObjectName(name);
    return control;
}

// Creates a button that Enter does not press.
QPushButton* MakeButton(const char* name, TextId caption, std::function<void()> clicked);
QComboBox* MakeCombo(const char* name, std::initializer_list<TextId> choices);
// Creates a label that wraps and shows its text literally.
QLabel* MakeNote(const char* name, const QString& text);
QLabel* MakeHeading(TextId caption);
// Adds a row whose caption's accelerator leads to `field`, with `beside` after the field.
void AddRow(QFormLayout& form, TextId caption, QWidget* field, QWidget* beside);

// Asks with the safe answer as the default. `buttons` is OkCancel or YesNo. See Prompt::details.
bool Confirm(QWidget* owner, std::string text, Buttons buttons = Buttons::OkCancel, std::string details = {});
// Shows the error, if there is one, and returns whether all went well.
bool Succeeded(QWidget* owner, const Status& status);

// What long work may use, on its own thread.
struct WorkControl {
    std::stop_token stop;
    std::function<void(const std::string&)> showStatus;
};
// Runs `work` on a thread and returns when it has ended. Unless that is at once, a modal progress window with
// a Cancel button is shown meanwhile.
Status RunWithProgress(QWidget* owner, TextId caption, const std::function<Status(const WorkControl&)>& work);

}
