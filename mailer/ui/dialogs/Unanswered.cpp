#include "ui/dialogs/Unanswered.h"

#include <QDialog>
#include <QLineEdit>
#include <QTimer>
#include <algorithm>

namespace mailer {

namespace {

std::function<std::optional<std::chrono::milliseconds>()> answerLimit;

}

void SetAnswerLimit(std::function<std::optional<std::chrono::milliseconds>()> limit) {
    answerLimit = std::move(limit);
}

void CancelIfUnanswered(QDialog& dialog) {
    const auto limit = answerLimit ? answerLimit() : std::nullopt;
    if (!limit) return;
    QTimer::singleShot(*limit, &dialog, [&dialog] {
        const bool isAnswering = std::ranges::any_of(
            dialog.findChildren<QLineEdit*>(), [](const QLineEdit* field) { return field->isModified(); });
        // The user may have come to the window meanwhile.
        isAnswering || !answerLimit || !answerLimit() ? CancelIfUnanswered(dialog) : dialog.reject();
    });
}

}
