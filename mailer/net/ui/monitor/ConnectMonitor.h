#pragma once

#include <QElapsedTimer>
#include <QPointer>
#include <QTime>
#include <QTimer>
#include <QWidget>
#include <QWindow>
#include <array>
#include <memory>

#include "net/jobs/ConnectionCentre.h"
#include "ui/controls/CommandTable.h"
#include "ui/shell/Services.h"
#include "ui/tree/TreeNodes.h"

class QFormLayout;
class QLabel;
class QPlainTextEdit;
class QSplitter;
class QStackedWidget;

namespace mailer {

class TJoxGauge;
class TXTreeView;
class TXTTaskColumns;
class TUser;

// The window "Connection Centre": it lists the network jobs, shows the details of one, and stops them.
class TConnectMonitor final : public QWidget {
public:
    explicit TConnectMonitor(Services& services);
    ~TConnectMonitor() override;

    // Shows the present state of the jobs soon. It costs nothing while the window is hidden.
    void ScheduleRefresh();
    // Selects the job that keeps the account connected, if there is one.
    void SelectSession(const TUser& account);

protected:
    bool event(QEvent* event) override;
    void showEvent(QShowEvent* event) override;
    void resizeEvent(QResizeEvent* event) override;
    void hideEvent(QHideEvent* event) override;
    void keyPressEvent(QKeyEvent* event) override;

private:
    void FollowFocus(QWindow* window);
    void NoteLostFocus() { sinceLost_.start(); }
    // Whether the user has opened this window or clicked a task. It may also have come up by itself.
    bool IsClickedOrOpened() const { return isClicked_ || !testAttribute(Qt::WA_ShowWithoutActivating); }
    QWidget* MakeDetails();
    QLayout* MakeButtons();
    void Refresh();
    void RefreshTaskDisplay();
    // Returns false if the job has no pane of its own.
    bool ShowJobPane(TMailConnectionCentreTask* job);
    void ShowLog(const TMailConnectionCentreTask* job);
    void ShowDetails(bool shown);
    void StoreSizes();
    ConnectionCentre::Job FocusedJob() const;
    void Stop(TMailConnectionCentreTask& job);

    void DeleteTask(TProperty&);
    void KeepTask(TProperty& keep);
    void AbortAll(TProperty&);
    bool HasFocusedJob(NameId) const { return bool(FocusedJob()); }
    bool HasJobs(NameId) const;
    static const Command<TConnectMonitor> kCommands[];

    Services& services_;
    const std::unique_ptr<TPropertyCollection> commands_;
    CommandRunner<TConnectMonitor> runner_;
    TXTreeView* list_;
    TXTTaskColumns* columns_;
    QSplitter* splitter_;
    QStackedWidget* details_; // The usual pane, and then the focused job's own if it has one.
    std::uint32_t detailedJob_ = 0;
    QFormLayout* texts_;
    std::array<QLabel*, 5> values_; // server, status, message, transfer and time
    TJoxGauge *bar_, *pie_;
    QLabel* size_;
    QPlainTextEdit* log_;
    QString shownLog_;
    std::vector<NodeData> listed_;
    QTimer update_;
    bool isClicked_ = false;        // Whether the user has clicked a task since this window was shown.
    bool hasUser_ = false;          // Whether the user, and not the desktop, has given it the focus.
    bool isRestored_ = false;       // Whether the user has shown it again after it was minimised.
    QElapsedTimer sinceShown_;      // Valid until a window has got the focus.
    QElapsedTimer sinceLost_;       // since a window closed or the program lost the focus
    QList<QPointer<QWindow>> used_; // The other windows that have had the focus, the latest last.
};

}
