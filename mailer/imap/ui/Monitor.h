#pragma once

#include <QTimer>
#include <QWidget>

#include "imap/session/Session.h"

class QLabel;

namespace mailer {
class TXTreeView;
}

namespace mailer::imap {

// The pane of the connection centre for an IMAP session: its running and its waiting tasks. It refreshes
// itself while it is visible, and becomes empty when the session is gone.
class TImapMonitorFrame final : public QWidget {
public:
    TImapMonitorFrame(std::weak_ptr<TImapConnectionCentreMailTask> session, const TUser& account,
                      const platform::Clock& clock, QWidget* parent);

    void RefreshView();

private:
    class Columns;

    void showEvent(QShowEvent*) override;
    void hideEvent(QHideEvent*) override { timer_.stop(); }

    const std::weak_ptr<TImapConnectionCentreMailTask> session_;
    QLabel *const userServer_, *const transfer_;
    TXTreeView* const tasks_;
    Columns* columns_;
    QTimer timer_;
};

}
