#pragma once

#include <QStringList>
#include <optional>

#include "core/UserPrompts.h"

class QWidget;

namespace mailer {

// A Yes/No question with radio buttons that say how to proceed.
struct ChoiceQuestion {
    const char* name; // the dialog's object name
    QString caption, text;
    PromptIcon icon = PromptIcon::Question;
    QStringList choices; // The buttons are named "rb0", "rb1", ...; Yes and No are "b1" and "b2".
    int preset = 0;
    bool isHarmless = false; // makes Yes the default button instead of No
};

// Returns the index of the choice, or nothing for No. The text is shown literally.
std::optional<int> AskWithChoices(QWidget* owner, const ChoiceQuestion& question);

}
