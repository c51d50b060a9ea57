/*
 * Shows the unfinished tasks at exit and closes when none is left, when the user gives up waiting
 * or when the time runs out. A timer refreshes the list. The first OK with the graceful option
 * asks the tasks to stop and starts a countdown; a second OK, or a first one without the option,
 * stops them at once and closes.
 */
#include "app/TaskFinisher.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QLabel>
#include <QListWidget>
#include <QPushButton>
#include <QSpinBox>

#include "app/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"

namespace mailer {

using namespace std::chrono_literals;

TTaskFinisher::TTaskFinisher(QWidget* owner, std::function<QStringList()> listTasks,
                             std::function<void(bool)> stopTasks)
    : OkCancelDialog(owner, "TaskFinisher", Lng(NamedText::ExitNowCaption)),
      listTasks_(std::move(listTasks)),
      stopTasks_(std::move(stopTasks)),
      text_(MakeLiteralLabel(Lng(NamedText::ExitNowText))),
      list_(new QListWidget),
      graceful_(new QCheckBox(Lng(NamedText::ExitGracefully))),
      seconds_(new QSpinBox) {
    text_->setObjectName("lbText");
    text_->setWordWrap(true);
    list_->setObjectName("lTasks");
    list_->setAccessibleName(Lng(Text::Task));
    graceful_->setObjectName("cbGraceful");
    graceful_->setChecked(true);
    seconds_->setObjectName("eTime");
    seconds_->setAccessibleName(graceful_->text());
    seconds_->setRange(1, 1'000'000);
    seconds_->setValue(60);
    seconds_->setSuffix(u' ' + Lng(NamedText::ExitSeconds));
    connect(graceful_, &QCheckBox::toggled, seconds_, &QWidget::setEnabled);

    Add(text_);
    Add(list_, 1);
    auto* row = new QHBoxLayout;
    row->addWidget(graceful_);
    row->addWidget(seconds_);
    row->addStretch();
    Content().addLayout(row);
    // The flag is set before the dialog closes, so the caller can tell this button from Cancel.
    later_ = &AddButton("bLater", Lng(NamedText::ExitLater), [this] {
        wantsLater_ = true;
        reject();
    });
    resize(500, 320);

    canAccept = [this] { return StopTasks(); };
    connect(&updateTimer_, &QTimer::timeout, this, &TTaskFinisher::UpdateList);
    // The spin box itself holds the remaining time. From 60, 59 ticks lead to 1 and the 60th
    // closes the dialog.
    connect(&countdown_, &QTimer::timeout, this,
            [this] { seconds_->value() <= 1 ? done(Accepted) : seconds_->stepDown(); });
    updateTimer_.start(250ms);
    shown_ = listTasks_();
    list_->addItems(shown_);
}

void TTaskFinisher::reject() {
    // Once the tasks have been told to stop, Escape can no longer call off the exit.
    if (!countdown_.isActive()) OkCancelDialog::reject();
}

void TTaskFinisher::UpdateList() {
    const QStringList tasks = listTasks_();
    if (tasks.isEmpty()) return done(Accepted);
    // Stores the new list and compares the old one, so an unchanged list keeps its selection and
    // scroll position.
    if (std::exchange(shown_, tasks) == tasks) return;
    list_->clear();
    list_->addItems(tasks);
}

// Returns true if the dialog is to close without waiting.
bool TTaskFinisher::StopTasks() {
    stopTasks_(graceful_->isChecked());
    if (!graceful_->isChecked()) return true;
    // This also disables the seconds through the toggled signal, while the countdown goes on
    // changing them.
    graceful_->setChecked(false); // A second OK closes at once.
    for (QWidget* control : std::initializer_list<QWidget*>{graceful_, later_, &CancelButton()})
        control->setEnabled(false);
    text_->setText(Lng(Text::AbortingTasksPleaseWait));
    countdown_.start(1s);
    return false;
}

}
