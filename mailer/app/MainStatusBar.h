#pragma once

#include <QIcon>
#include <QStatusBar>

class QLabel;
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
    void FitActivity();

    QToolButton *account_, *log_, *filter_;
    QLabel* counters_;
    QString activity_;
};

}
