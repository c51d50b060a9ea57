#pragma once

#include <QTimer>
#include <QWidget>
#include <memory>

#include "viewer/parts/PartViewer.h"

class QCheckBox;

namespace mailer {
class HistoryCombo;
class TInputHistory;
}

namespace mailer::viewer {

// Searches the shown part while the user types. It is visible while it is wanted and the viewer can search.
class FindBar final : public QWidget {
public:
    FindBar();

    // Call this after every load. The viewer may be null, and must live until the next call.
    void SetViewer(TMsgPartViewer* viewer);
    void SetHistory(std::shared_ptr<TInputHistory> history);

    bool IsWanted() const { return isWanted_; }
    // Opens the bar and focuses it, or closes it and focuses the viewer.
    void SetWanted(bool isWanted);
    void SetText(const QString& text);
    // Opens the bar if there is no text to find yet.
    void Step(FindStep step);

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    void IncrementalFind(bool recordsText);
    void ShowResult(bool isMissing);

    TMsgPartViewer* viewer_ = nullptr;
    std::shared_ptr<TInputHistory> history_;
    HistoryCombo* const text_;
    QCheckBox *showAll_, *matchCase_, *wholeWords_, *regex_;
    bool isWanted_ = false, wasFound_ = false;
    QTimer typingTimer_;
};

}
