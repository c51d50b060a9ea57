#pragma once

#include <QStringList>
#include <optional>

#include "core/UserPrompts.h"

class QWidget;

namespace mailer {

// A question with radio buttons that say how to proceed.
struct ChoiceQuestion {
    const char* name; // the dialog's object name
    QString caption, text;
    PromptIcon icon = PromptIcon::Question;
    QStringList choices; // The buttons are named "rb0", "rb1", ...; Yes and No are "b1" and "b2".
    int preset = 0;
    bool isHarmless = false; // makes Yes the default button instead of No
    // Set for a mere choice, which has OK and Cancel. It gets the state of the check box "cbAlways" after OK.
    bool* isAlways = nullptr;
    QString alwaysText = {};
};

// Returns the index of the choice, or nothing for No and Cancel. The text is shown literally.
std::optional<int> AskWithChoices(QWidget* owner, const ChoiceQuestion& question);

}
