#include "ui/dialogs/Unanswered.h"

#include <QDialog>
#include <QLineEdit>
#include <QTimer>
#include <algorithm>

namespace mailer {

namespace {

std::function<std::optional<std::chrono::milliseconds>()> answerLimit;
bool isUserAway = false; // The last question was not answered.

}

void SetAnswerLimit(std::function<std::optional<std::chrono::milliseconds>()> limit) {
    answerLimit = std::move(limit);
}

void CancelIfUnanswered(QDialog& dialog) {
    const auto limit = answerLimit ? answerLimit() : std::nullopt;
    if (!limit) isUserAway = false;
    if (!limit) return;
    constexpr std::chrono::milliseconds kNextLimit{10'000}; // The next account may ask the same.
    QTimer::singleShot(isUserAway ? std::min(*limit, kNextLimit) : *limit, &dialog, [&dialog] {
        const bool isAnswering = std::ranges::any_of(
            dialog.findChildren<QLineEdit*>(), [](const QLineEdit* field) { return field->isModified(); });
        // The user may have come to the window meanwhile.
        isUserAway = !isAnswering && answerLimit && answerLimit();
        isUserAway ? dialog.reject() : CancelIfUnanswered(dialog);
    });
}

}
