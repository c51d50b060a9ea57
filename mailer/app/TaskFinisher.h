#pragma once

#include <QStringList>
#include <QTimer>
#include <functional>

#include "ui/dialogs/OkCancelDialog.h"

class QCheckBox;
class QLabel;
class QListWidget;
class QSpinBox;

namespace mailer {

// The "Exit right now?" dialog, with a live list of the unfinished tasks. It accepts itself when none is
// left.
class TTaskFinisher final : public OkCancelDialog {
public:
    // `stopTasks` is called when the user presses OK. With `gracefully`, tasks may finish their current step.
    TTaskFinisher(QWidget* owner, std::function<QStringList()> listTasks,
                  std::function<void(bool gracefully)> stopTasks);

    // Returns true if the dialog was rejected with "Later".
    bool WantsLater() const { return wantsLater_; }
    void reject() override;

private:
    void UpdateList();
    bool StopTasks();

    const std::function<QStringList()> listTasks_;
    const std::function<void(bool)> stopTasks_;
    QLabel* text_;
    QListWidget* list_;
    QCheckBox* graceful_;
    QSpinBox* seconds_;
    QPushButton* later_;
    QTimer updateTimer_, countdown_;
    QStringList shown_;
    bool wantsLater_ = false;
};

}
