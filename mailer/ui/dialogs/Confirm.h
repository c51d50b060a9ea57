#pragma once

#include "ui/dialogs/MessageBoxes.h"

namespace mailer {

// Asks a question with two buttons and returns true for Yes or OK. `preset` is the default button.
inline bool AskToConfirm(QWidget* owner, std::string text, Buttons buttons, Answer preset,
                         std::string details = {}) {
    const Answer answer = ShowConfirmation(owner, {.text = std::move(text),
                                                   .buttons = buttons,
                                                   .icon = PromptIcon::Question,
                                                   .preset = preset,
                                                   .details = std::move(details)});
    return answer == Answer::Ok || answer == Answer::Yes;
}

}
