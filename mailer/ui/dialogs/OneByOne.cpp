#include "ui/dialogs/OneByOne.h"

#include <QEvent>
#include <QPointer>
#include <QTimer>
#include <memory>

#include "ui/dialogs/ProgressForm.h"

namespace mailer {

namespace {

struct Opening {
    QPointer<TProgressForm> form;
    std::size_t count, index = 0;
    std::function<void(std::size_t, std::function<void(bool)>)> open;
};

// Hides a window that stays on top while a question is open, which it would cover.
class HidingFromQuestions final : public QObject {
public:
    explicit HidingFromQuestions(TProgressForm& form) : QObject(&form), form_(form) {
        form.installEventFilter(this);
    }

private:
    bool eventFilter(QObject*, QEvent* event) override {
        if (event->type() == QEvent::WindowBlocked && form_.isVisible()) {
            form_.hide();
            form_.ShowLater();
        }
        return false;
    }

    TProgressForm& form_;
};

void OpenNext(const std::shared_ptr<Opening>& opening) {
    if (!opening->form) return; // Cancelled, or the owner is gone.
    if (opening->index == opening->count) return opening->form->Finish();
    opening->form->SetProgress(static_cast<std::int64_t>(opening->index));
    opening->open(opening->index++, [opening](bool goesOn) {
        if (!opening->form) return;
        if (!goesOn) return opening->form->Finish();
        QTimer::singleShot(0, opening->form.data(), [opening] { OpenNext(opening); });
    });
}

}

void OpenOneByOne(QWidget* owner, const QString& status, std::size_t count,
                  std::function<void(std::size_t, std::function<void(bool)>)> open) {
    TProgressForm* form = CreateProgressForm(owner, {}, status, static_cast<std::int64_t>(count),
                                             TProgressForm::Cancel::Allowed);
    form->setWindowFlag(Qt::WindowStaysOnTopHint); // The new windows would hide it.
    form->setAttribute(Qt::WA_ShowWithoutActivating);
    new HidingFromQuestions(*form);
    const auto opening = std::make_shared<Opening>(Opening{form, count, 0, std::move(open)});
    QObject::connect(form, &TProgressForm::Cancelled, form, [opening] {
        opening->form->Finish();
        opening->form.clear();
    });
    form->ShowLater();
    OpenNext(opening);
}

}
