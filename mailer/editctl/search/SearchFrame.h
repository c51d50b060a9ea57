#pragma once

#include <QPointer>
#include <QTimer>

#include "editctl/view/PlainEd.h"
#include "ui/definitions/Identifiers.h"
#include "ui/widgets/ContainerPanel.h"

class QCheckBox;
class QLabel;

namespace mailer {
class HistoryCombo;
class TInputHistory;
}

namespace mailer::editctl {

// The search bar above a text control, which searches while the user types. It is hidden at first.
class TSearchFrame final : public TContainerPanel {
    Q_OBJECT

public:
    explicit TSearchFrame(QWidget* parent = nullptr);

    void SetEditor(TPlainEdW* editor) { editor_ = editor; }
    // Successful searches are recorded in its list "SearchText". May be null.
    void SetHistory(std::shared_ptr<TInputHistory> history);

    // Hiding clears the search. With `moveFocus` the focus goes to the bar, or back to the control.
    void SetSearchVisibleEx(bool visible, bool moveFocus);
    void ToggleSearch();
    void FindMatch(FindStep step);
    // Runs the window's commands Find, Search, FindNext, Searchagain, FindPrevious and ReverseSearch. Returns
    // false for any other.
    bool HandleCommand(NameId command);

signals:
    // ToggleSearch has hidden the bar.
    void Closed();

protected:
    bool eventFilter(QObject* watched, QEvent* event) override;

private:
    SearchQuery Query() const;
    void PerformTextSearch(FindStep step);
    void ShowResult(const Result<bool>& found);

    QPointer<TPlainEdW> editor_;
    HistoryCombo* text_;
    QCheckBox *caseSensitive_, *regExp_, *wholeWords_, *showAll_;
    QLabel* problem_;
    QTimer typingPause_;
    bool found_ = false;
    bool recorded_ = false; // the text is in the history
};

}
