#pragma once

#include <QDialog>

#include "imap/folders/ImapService.h"

class QLabel;

namespace mailer::imap {

// Passes the steps that a task reports to `show` on the main thread, for as long as `window` exists.
void FollowSteps(TImapCmdTask& task, platform::RequestQueue& mainQueue, QWidget& window,
                 std::function<void(const QString&)> show);

// A small modal window that shows the steps of one task until it ends.
class TImapBanner final : public QDialog {
public:
    // Returns the task's outcome. After Esc that is ErrorKind::Cancelled, and a task that has started goes
    // on.
    static Status RunTask(ImapService& service, const TUser& account, const TreeTask& task,
                          platform::RequestQueue& mainQueue, QWidget* owner);

private:
    explicit TImapBanner(QWidget* owner);

    QLabel* const caption_;
    QStringList lines_;
    Status outcome_;
};

}
