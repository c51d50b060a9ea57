#pragma once

#include <QIcon>
#include <QStatusBar>
#include <QTimer>
#include <cstdint>
#include <vector>

class QLabel;
class QProgressBar;
class QToolButton;

namespace mailer {

struct LogLine;

// The main window's status bar: the current account, the latest event, and message counters.
class MainStatusBar final : public QStatusBar {
    Q_OBJECT
public:
    MainStatusBar();

    // Shows the current account; an empty name hides it.
    void SetAccount(const QString& name);
    // Shows what a command has done. Nothing else replaces the text for some seconds, and later it goes.
    void ShowResult(const QString& text);
    // Shows what a job is doing, until it is replaced or ended.
    void ShowActivity(const QIcon& icon, const QString& text);
    // Removes this activity, unless something else has replaced it.
    void EndActivity(const QString& text);
    // Shows an event for a while.
    void ShowLogLine(const LogLine& line);
    // Another account is current: removes the latest event, and offers the new account's log if it has one.
    void OfferLog(bool hasLines);
    // Opens a list of the lines, and an entry for the whole log, above the log element.
    void PopUpLog(const std::vector<LogLine>& lines);
    // Progress takes precedence over other texts. A total of 0 shows a busy indicator.
    void ShowProgress(std::uint64_t done, std::uint64_t total);
    void EndProgress();
    // Shows a problem that needs the user's attention, until it is set to an empty text.
    void SetProblem(const QString& text);
    const QString& Problem() const { return problem_; }
    // See MainWindow::ShowListCounters.
    void SetCounters(int selected, int total, int shown);

signals:
    void AccountClicked(); // requests the account's menu
    void LogClicked();
    void WholeLogWanted(); // requests the window with the account's log
    void FilterClicked();
    void ProtectionClicked();

protected:
    void resizeEvent(QResizeEvent* event) override;

private:
    void ShowText();
    void FitText();

    QToolButton *account_, *log_, *filter_;
    QLabel* counters_;
    QProgressBar* progress_;
    QIcon icon_;
    QString activity_, problem_, result_, shown_;
    bool hasLog_ = false, isEvent_ = false; // isEvent_: activity_ is a line of the log
    QTimer resultTimer_;                    // runs while the result takes precedence
    QTimer newsTimer_;                      // runs while a result or event is new
};

}
