/*
 * Builds the small controls that the address book forms share, asks and reports through message
 * boxes, and runs long work behind a progress window. RunWithProgress moves the work to a thread
 * and blocks its caller until the result is there, so work may refer to the caller's locals. Its
 * Status can go straight to Succeeded, which shows an error if there is one.
 */
#include "addrbook/ui/forms/Forms.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLabel>
#include <QPushButton>
#include <QTimer>
#include <future>
#include <mutex>

#include "core/platform/Thread.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/ProgressForm.h"
#include "ui/shell/AccountWindows.h"

namespace mailer::addrbook {

QPushButton* MakeButton(const char* name, TextId caption, std::function<void()> clicked) {
    auto* button = Named<QPushButton>(name, Lng(caption));
    button->setAutoDefault(false);
    // The button is also the context of the connection, so the callback is released with it.
    QObject::connect(button, &QPushButton::clicked, button, std::move(clicked));
    return button;
}

QComboBox* MakeCombo(const char* name, std::initializer_list<TextId> choices) {
    auto* combo = Named<QComboBox>(name);
    for (const TextId choice : choices) combo->addItem(Lng(choice));
    return combo;
}

QLabel* MakeNote(const char* name, const QString& text) {
    // The label breaks lines at line feeds, so carriage returns in the text are turned into them.
    QLabel* label = MakeLiteralLabel(QString(text).replace(u'\r', u'\n'));
    label->setObjectName(name);
    label->setWordWrap(true);
    return label;
}

QLabel* MakeHeading(TextId caption) {
    // A literal label would show the accelerator mark "&" as a character.
    QLabel* label = MakeLiteralLabel(Lng(caption).remove(u'&'));
    QFont font = label->font();
    font.setBold(true);
    label->setFont(font);
    return label;
}

void AddRow(QFormLayout& form, TextId caption, QWidget* field, QWidget* beside) {
    auto* label = new QLabel(Lng(caption));
    auto* line = new QHBoxLayout;
    label->setBuddy(field);
    line->addWidget(field, 1);
    line->addWidget(beside);
    form.addRow(label, line);
}

bool Confirm(QWidget* owner, std::string text, Buttons buttons, std::string details) {
    const Answer answer =
        ShowConfirmation(owner, {.text = std::move(text),
                                 .buttons = buttons,
                                 .icon = PromptIcon::Question,
                                 .preset = buttons == Buttons::YesNo ? Answer::No : Answer::Cancel,
                                 .details = std::move(details)});
    // Every other answer counts as a refusal.
    return answer == Answer::Ok || answer == Answer::Yes;
}

bool Succeeded(QWidget* owner, const Status& status) {
    if (!status) ShowError(owner, status.error());
    return bool(status);
}

Status RunWithProgress(QWidget* owner, TextId caption,
                       const std::function<Status(const WorkControl&)>& work) {
    using namespace std::chrono_literals;
    std::mutex mutex; // guards status
    std::string status;
    std::packaged_task<Status(std::stop_token)> task([&](std::stop_token stop) {
        // The work only stores its text. The timer below brings it to the window, because widgets
        // may be used only on the main thread.
        return work({stop, [&](const std::string& text) {
                         const std::lock_guard lock(mutex);
                         status = text;
                     }});
    });
    std::future<Status> result = task.get_future();
    platform::Thread thread("Address books", std::ref(task));
    // Work that ends within 40 ms shows no window, which would only flicker.
    if (result.wait_for(40ms) != std::future_status::ready) {
        TProgressForm* form = CreateProgressForm(owner, Lng(caption), {}, 0, TProgressForm::Cancel::Allowed);
        // The work may be a directory search whose server has an unknown certificate.
        form->setProperty(kWaitsForServer, true);
        QTimer timer;
        QObject::connect(form, &TProgressForm::Cancelled, &timer, [&] { thread.RequestStop(); });
        // Every 50 ms the latest status is shown and the result is checked without waiting. Work
        // that takes 60 ms thus opens the window, and a following tick closes it.
        timer.callOnTimeout(form, [&] {
            const std::lock_guard lock(mutex);
            form->SetStatus(ToQt(status));
            if (result.wait_for(0s) != std::future_status::ready) return;
            timer.stop();
            form->Finish();
        });
        timer.start(50ms);
        form->exec();
        thread.RequestStop(); // The program's end also ends the window's loop.
    }
    // Waits for the work even after a cancel, so `work` has to watch its stop token to end early.
    return result.get();
}

}
