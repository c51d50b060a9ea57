/*
 * Settles how a locked account is checked, from its stored mode or by asking. ChooseLockedDispatch
 * handles the stored modes itself and leaves any other value to Ask, which runs a dialog with two
 * choices. An empty result means that there is no check, whether by a stored mode, a cancelled
 * question or a password that was not given.
 */
#include "net/ui/LockedDispatch.h"

#include <QCheckBox>
#include <QLabel>
#include <QPointer>
#include <QRadioButton>
#include <QTimer>

#include "net/ui/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/OkCancelDialog.h"
#include "ui/shell/OpenLink.h"

namespace mailer {

namespace {

using Dispatch = Pop3Job::Dispatch;

// The stored values of AccountProperty::LockedDispatchMode. Any other value means that the user is asked.
enum Policy { kSkipCheck = 1, kAskPassword = 2, kOnlyReceive = 3, kDispatchLocked = 4 };

// A question with radio buttons and a check box. Unanswered, it is cancelled after a minute.
class TRadioCheckQuery final : public OkCancelDialog {
public:
    TRadioCheckQuery(QWidget* owner, const QString& caption, const QString& text, const QStringList& choices,
                     const QString& option)
        : OkCancelDialog(owner, "TRadioCheckQuery", caption), box_(new QCheckBox(option)) {
        QLabel* label = MakeLiteralLabel(text);
        label->setObjectName("lbCaption");
        label->setWordWrap(true);
        Add(label);
        for (const QString& choice : choices) {
            auto* button = new QRadioButton(choice);
            button->setObjectName(QStringLiteral("cbRadio%1").arg(radios_.size()));
            // radios_ is still empty at the first choice only, so that one is selected at the
            // start.
            button->setChecked(radios_.empty());
            Add(radios_.emplace_back(button));
        }
        box_->setObjectName("cbBox");
        // Checked means that the question is to come again, so the stored mode changes only if the
        // user clears the box.
        box_->setChecked(true);
        Add(box_);
        auto* timer = new QTimer(this);
        timer->setObjectName("tmClose");
        connect(timer, &QTimer::timeout, this, &QDialog::reject);
        timer->start(std::chrono::minutes(1));
    }

    bool IsChosen(std::size_t index) const { return radios_[index]->isChecked(); }
    bool IsChecked() const { return box_->isChecked(); }

private:
    std::vector<QRadioButton*> radios_;
    QCheckBox* const box_;
};

// Both the query and the password prompt run while other events are handled, so the pointer is
// tested again before the answers are read.
std::optional<Dispatch> Ask(TUser& account, QWidget* owner) {
    const QPointer query =
        new TRadioCheckQuery(owner, Lng(Text::DispatchingOfPasswordProtectedAccount, account.GetName()),
                             Lng(Text::ThisAccountIsCurrentlyLocked),
                             {Lng(NamedText::LockedEnterPassword), Lng(NamedText::LockedOnlyReceive)},
                             Lng(Text::AlwaysPromptWhenAccountIs));
    // The first choice is accepted only once the account is unlocked. Otherwise the query stays
    // open, and the user can try again, choose to receive only, or cancel.
    query->canAccept = [&] { return !query->IsChosen(0) || UnlockAccount(account, query); };
    // Stays empty if the query is cancelled or times out.
    std::optional<Dispatch> chosen;
    if (query->Run() && query) {
        chosen = query->IsChosen(0) ? Dispatch::AsSet : Dispatch::Never;
        // Clearing the box stores kSkipCheck whichever choice was made. The choice still applies
        // to this check, and later ones are skipped without a question.
        if (!query->IsChecked()) account.Set(AccountProperty::LockedDispatchMode, kSkipCheck);
    }
    delete query;
    return chosen;
}

}

std::optional<Dispatch> ChooseLockedDispatch(TUser& account, QWidget* owner) {
    switch (account.Get(AccountProperty::LockedDispatchMode)) {
        case kSkipCheck:
            return std::nullopt;
        case kAskPassword:
            // The password is asked for directly, without the choice of only receiving, so
            // declining it means no check.
            return UnlockAccount(account, owner) ? std::optional(Dispatch::AsSet) : std::nullopt;
        case kOnlyReceive:
            return Dispatch::Never;
        case kDispatchLocked:
            return Dispatch::AsSet;
    }
    return Ask(account, owner);
}

}
