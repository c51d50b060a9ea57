#pragma once

#include <memory>

#include "editctl/buffer/Search.h"
#include "editctl/search/SearchForm.h"

namespace mailer {
class TInputHistory;
}

namespace mailer::editctl {

// A modal dialog that only collects what to search for, for editors that search by themselves. Unless it is
// cancelled, it records its text in the history.
class TSearchDlg : public SearchForm {
public:
    // The history may be null.
    TSearchDlg(QWidget* parent, std::shared_ptr<TInputHistory> history)
        : TSearchDlg(parent, std::move(history), false) {}

    void SetText(const QString& text);
    SearchQuery Query() const;

    void done(int result) override;

protected:
    TSearchDlg(QWidget* parent, std::shared_ptr<TInputHistory> history, bool replaces);

    HistoryCombo* replacement_ = nullptr;
    QCheckBox* prompt_ = nullptr;

private:
    HistoryCombo* text_;
    QCheckBox *caseSensitive_, *wholeWords_;
};

class TReplaceDlg final : public TSearchDlg {
public:
    // The result of exec() for the button "Replace All...".
    static constexpr int kReplaceAll = 6;

    TReplaceDlg(QWidget* parent, std::shared_ptr<TInputHistory> history)
        : TSearchDlg(parent, std::move(history), true) {}

    QString Replacement() const;
    // On at first.
    bool PromptsOnReplace() const;
};

}
