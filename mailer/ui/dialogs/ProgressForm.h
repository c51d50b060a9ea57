#pragma once

#include <QDialog>
#include <chrono>
#include <cstdint>

#include "core/tasks/SmallTask.h"

class QLabel;
class QProgressBar;
class QPushButton;

namespace mailer {

// A window with a status line, a progress bar and, if wanted, a Cancel button.
//
//     auto* form = CreateProgressForm(this, caption, status, 0, TProgressForm::Cancel::Allowed);
//     form->ShowLater();
//     executor.Execute(tasks, form->Updater(), [form = QPointer(form)] { if (form) form->Finish(); });
//
// The user cannot close the window: Cancel, Esc and the close button only ask the work to stop. It stays
// until Finish() is called or its owner is destroyed. Call setWindowModality() first to block the owner.
class TProgressForm final : public QDialog {
    Q_OBJECT
public:
    enum class Cancel { NotOffered, Allowed };

    TProgressForm(QWidget* owner, Cancel cancel);
    ~TProgressForm() override;

    // The text is shown as it is, never as markup.
    void SetStatus(const QString& text);
    // A maximum of 0 shows activity without an amount.
    void SetMax(std::int64_t maximum);
    void SetProgress(std::int64_t position);

    // Returns a sink that any thread may report to, however often. Its CheckStop() is true after Cancel, and
    // after the window was destroyed without Finish(). It may outlive the window.
    Ref<TTaskUpdater> Updater() const;
    bool IsCancelled() const;

    // Shows the window unless Finish() comes first, so that short work does not flash a window.
    void ShowLater(std::chrono::milliseconds delay = std::chrono::milliseconds(500));
    // Closes the window and deletes it from the event loop. A running exec() returns.
    void Finish();

    void reject() override;

signals:
    void Cancelled();

private:
    class Sink;
    void ShowReports();
    void ShowBar();

    const Ref<Sink> sink_;
    QLabel* status_;
    QProgressBar* bar_;
    QPushButton* cancel_ = nullptr;
    std::int64_t maximum_ = 0, position_ = 0;
    bool finished_ = false;
};

// Returns a new progress window that is not shown yet. An empty caption stands for "Progress".
TProgressForm* CreateProgressForm(QWidget* owner, const QString& caption, const QString& status,
                                  std::int64_t maximum,
                                  TProgressForm::Cancel cancel = TProgressForm::Cancel::NotOffered);

}
