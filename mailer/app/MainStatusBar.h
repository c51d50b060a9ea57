#pragma once

#include <QIcon>
#include <QStatusBar>
#include <cstdint>

class QLabel;
class QProgressBar;
class QToolButton;

namespace mailer {

struct TLogEvent;

// What goes on, at the foot of the main window: the account, its last event, counters of the message list.
class MainStatusBar final : public QStatusBar {
    Q_OBJECT
public:
    MainStatusBar();

    // The one that is worked with; an empty name for none.
    void SetAccount(const QString& name);
    // What a job is doing, or what happened last.
    void ShowActivity(const QIcon& icon, const QString& text);
    void ShowEvent(const TLogEvent& event);
    // While jobs run, what they do comes before everything else. Without a total nobody knows how long it
    // takes.
    void ShowProgress(std::uint64_t done, std::uint64_t total);
    void EndProgress();
    // Something that the user should do something about; it stays until it is empty again.
    void SetProblem(const QString& text);
    const QString& Problem() const { return problem_; }
    // Of the folder that is worked with; without one there is nothing to show.
    void SetFolderCounts(std::int32_t unread, std::int32_t total);
    void HideCounts();
    QString Counts() const;
    // Of the message list: how many are shown, of how many, and how many a filter keeps away.
    void SetCounters(int shown, int total, int filteredOut);

signals:
    void AccountClicked(); // asks for the account's menu
    void LogClicked();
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
    QString activity_, problem_, shown_;
};

}
