#pragma once

#include <functional>
#include <memory>

#include "editctl/buffer/Search.h"
#include "editctl/search/SearchForm.h"

class QRadioButton;

namespace mailer {
class TInputHistory;
}

namespace mailer::editctl {

// A modal dialog that only collects what to search for, for editors that search by themselves. Unless it is
// cancelled, it records its text in the history.
class TSearchDlg : public SearchForm {
public:
    // The compact form offers only the text and the case and whole-word options.
    enum class Form { Full, Compact };

    // The history may be null.
    TSearchDlg(QWidget* parent, std::shared_ptr<TInputHistory> history, Form form)
        : TSearchDlg(parent, std::move(history), form, false) {}

    void SetText(const QString& text);
    // The compact form starts with this option disabled.
    void EnableWholeWords();
    // Shows the Help button, which calls the handler with the dialog's help context.
    void SetHelpHandler(std::function<void(int context)> handler);
    // The Right key at the end of the text appends the character that this returns, if it is not null. The
    // argument is the number of characters appended so far.
    std::function<QChar(int count)> nextCharacter;

    SearchQuery Query() const;
    bool IsFromCursor() const;
    bool IsBackward() const;

    void done(int result) override;

protected:
    TSearchDlg(QWidget* parent, std::shared_ptr<TInputHistory> history, Form form, bool replaces);
    bool eventFilter(QObject* watched, QEvent* event) override;

    HistoryCombo* replacement_ = nullptr;
    QCheckBox* prompt_ = nullptr;

private:
    // Adds a heading with two choices and returns the second.
    QRadioButton* AddChoice(QLayout& row, const char* name, TextId heading, TextId first, TextId second);

    HistoryCombo* text_;
    QCheckBox *caseSensitive_, *wholeWords_, *regExp_;
    QRadioButton *inSelection_, *entireText_, *backward_;
    QPushButton* help_;
    int appended_ = 0;
};

class TReplaceDlg final : public TSearchDlg {
public:
    // The result of exec() for the button "Replace All...".
    static constexpr int kReplaceAll = 6;

    TReplaceDlg(QWidget* parent, std::shared_ptr<TInputHistory> history, Form form)
        : TSearchDlg(parent, std::move(history), form, true) {}

    QString Replacement() const;
    // On at first.
    bool PromptsOnReplace() const;
};

}
