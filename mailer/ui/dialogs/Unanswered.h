#pragma once

#include <chrono>
#include <functional>
#include <optional>

class QDialog;

namespace mailer {

// Sets what returns how long a question may stay open. It returns nothing while the user is there to answer,
// and a limit during a start that exits by itself, because a script would wait for ever.
void SetAnswerLimit(std::function<std::optional<std::chrono::milliseconds>()> limit);

// Cancels a dialog that stays open for too long. If the user has begun to type an answer, it waits on.
void CancelIfUnanswered(QDialog& dialog);

}
