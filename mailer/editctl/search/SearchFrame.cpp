/*
 * Implements a search bar that drives the search of an attached editor. Typing restarts a timer,
 * and when it runs out the text is searched; buttons, keys and window commands go through
 * FindMatch, which either steps through the current matches or starts a new search. Outcomes pass
 * through ShowResult, which sets the colours, the error label and the flag that decides whether a
 * text enters the history. Without an editor, or after it has been destroyed, searching does
 * nothing.
 */
#include "editctl/search/SearchFrame.h"

#include <QBoxLayout>
#include <QCheckBox>
#include <QKeyEvent>
#include <QLabel>
#include <QLineEdit>
#include <QToolButton>

#include "editctl/search/TextNames.h"
#include "ui/base/Glyphs.h"
#include "ui/base/Lng.h"
#include "ui/base/OutsideText.h"
#include "ui/widgets/HistoryCombo.h"

namespace mailer::editctl {

namespace {

constexpr int kTypingPauseMilliseconds = 500;
constexpr QRgb kNotFoundBackground = 0xC62828;

}

TSearchFrame::TSearchFrame(QWidget* parent)
    : TContainerPanel(Qt::BottomEdge, parent), text_(new HistoryCombo), problem_(MakeLiteralLabel({})) {
    setObjectName("SearchFrame");
    auto* row = new QHBoxLayout;
    const auto addButton = [&](const char* name, const char* glyph, TextId hint, auto action) {
        auto* button = new QToolButton;
        button->setObjectName(name);
        button->setIcon(Glyph(glyph));
        button->setText(Lng(hint));
        button->setToolTip(Lng(hint));
        button->setAutoRaise(true);
        connect(button, &QToolButton::clicked, this, action);
        row->addWidget(button);
    };
    const auto addOption = [&](const char* name, TextId caption) {
        auto* option = new QCheckBox(Lng(caption));
        option->setObjectName(name);
        // With the filter on the check boxes too, Return, Escape and the other keys of the bar
        // also work while one of them has the focus.
        option->installEventFilter(this);
        row->addWidget(option);
        return option;
    };
    text_->setObjectName("eSearchComboBox");
    text_->setAccessibleName(Lng(NamedText::SearchBarText));
    text_->setMinimumContentsLength(10);
    text_->installEventFilter(this);
    row->addWidget(text_, 1);
    addButton("bSearchFirst", "tSrcFirst", NamedText::SearchBarFirst, [this] { FindMatch(FindStep::First); });
    addButton("bSearchPrev", "tSrcPrev", NamedText::SearchBarPrevious,
              [this] { FindMatch(FindStep::Previous); });
    addButton("bSearchNext", "tSrcNext", NamedText::SearchBarNext, [this] { FindMatch(FindStep::Next); });
    addButton("bSearchLast", "tSrcLast", NamedText::SearchBarLast, [this] { FindMatch(FindStep::Last); });
    caseSensitive_ = addOption("cbSearchCase", NamedText::SearchBarCase);
    wholeWords_ = addOption("cbWholeWords", NamedText::SearchBarWholeWords);
    regExp_ = addOption("cbSearchRegEx", NamedText::SearchBarRegExp);
    showAll_ = addOption("cbSearchShowAll", NamedText::SearchBarShowAll);
    addButton("bSearchClose", "Close", NamedText::SearchBarClose, [this] { ToggleSearch(); });

    problem_->setObjectName("lSearchProblem");
    problem_->setWordWrap(true);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(8, 4, 4, 4);
    layout->addLayout(row);
    layout->addWidget(problem_);
    problem_->hide();
    setSizePolicy(QSizePolicy::Preferred, QSizePolicy::Maximum);
    // An explicit hide() keeps the bar closed when its parent is shown.
    hide();

    typingPause_.setSingleShot(true);
    typingPause_.setInterval(kTypingPauseMilliseconds);
    typingPause_.callOnTimeout(this, [this] { PerformTextSearch(FindStep::Next); });
    // A changed text counts as neither found nor recorded. Restarting the timer puts the search
    // off until 500 ms after the last change.
    connect(text_, &QComboBox::editTextChanged, this, [this] {
        recorded_ = found_ = false;
        typingPause_.start();
    });
    // Only this option searches at once. The other three take effect with the next search, when
    // Query() no longer equals the editor's query.
    connect(showAll_, &QCheckBox::clicked, this, [this] { PerformTextSearch(FindStep::Next); });
}

void TSearchFrame::SetHistory(std::shared_ptr<TInputHistory> history) {
    text_->FillCombo(std::move(history), "SearchText");
}

SearchQuery TSearchFrame::Query() const {
    return {.text = text_->currentText().toStdU16String(),
            .caseSensitive = caseSensitive_->isChecked(),
            .regularExpression = regExp_->isChecked(),
            .wholeWords = wholeWords_->isChecked(),
            .showAll = showAll_->isChecked()};
}

void TSearchFrame::PerformTextSearch(FindStep step) {
    // Drops the pending search of the timer, which would only repeat this one.
    typingPause_.stop();
    if (editor_) ShowResult(editor_->Search().FindAll(Query(), step));
}

// A hidden or empty bar steps through the search that the editor already has and leaves its own
// display alone. Otherwise a query equal to the editor's only steps, and a different one, such as
// after a click on an option, is searched from scratch.
void TSearchFrame::FindMatch(FindStep step) {
    if (!editor_) return;
    // The find and replace dialogs may have searched since.
    if ((isHidden() || text_->currentText().isEmpty()) && !editor_->Search().Query().text.empty())
        return static_cast<void>(editor_->Search().FindMatch(step));
    if (text_->currentText().isEmpty()) return;
    typingPause_.stop();
    if (Query() == editor_->Search().Query())
        ShowResult(editor_->Search().FindMatch(step));
    else
        PerformTextSearch(step);
    // The exchange runs only after a hit, so a text is recorded at its first success and not again
    // with each further step.
    if (found_ && !std::exchange(recorded_, true)) text_->AddFromCombo();
}

// Distinguishes a match, no match and an error such as an invalid pattern. The last two both
// colour the field, but only an error shows the label.
void TSearchFrame::ShowResult(const Result<bool>& found) {
    found_ = found && *found;
    QPalette colors;
    if (!found_ && !text_->currentText().isEmpty() && !isHidden()) {
        colors.setColor(QPalette::Base, QColor(kNotFoundBackground));
        colors.setColor(QPalette::Text, Qt::white);
    }
    text_->setPalette(colors);
    problem_->setText(found ? QString() : QString::fromStdString(found.error().text));
    problem_->setVisible(!found);
}

void TSearchFrame::SetSearchVisibleEx(bool visible, bool moveFocus) {
    // True if the call changes the state: showing a hidden bar or hiding a shown one.
    const bool changes = visible == isHidden();
    if (!visible) {
        typingPause_.stop();
        // Records a text that was found while typing but never confirmed with Return. It must come
        // before ShowResult below, which resets found_.
        if (changes && moveFocus && found_) text_->AddFromCombo();
        if (editor_) editor_->Search().ClearSearchResults();
        if (editor_ && changes && moveFocus) editor_->setFocus();
    }
    if (changes) {
        // ShowResult colours the field only while the bar is not hidden, so hiding first makes it
        // restore the normal palette. When the bar is being opened, this call has no effect and
        // the old result is cleared all the same.
        hide();
        ShowResult(false);
    }
    setVisible(visible);
    // Also applies to a bar that is already open: the focus returns to it and its text is
    // selected, ready to be replaced.
    if (visible && moveFocus) {
        text_->setFocus();
        text_->lineEdit()->selectAll();
    }
}

void TSearchFrame::ToggleSearch() {
    SetSearchVisibleEx(isHidden(), true);
    // Only this path emits the signal; hiding the bar through SetSearchVisibleEx does not.
    if (isHidden()) emit Closed();
}

bool TSearchFrame::HandleCommand(NameId command) {
    if (command == "Find"_id || command == "Search"_id)
        ToggleSearch();
    else if (command == "FindNext"_id || command == "Searchagain"_id)
        FindMatch(FindStep::Next);
    else if (command == "FindPrevious"_id || command == "ReverseSearch"_id)
        FindMatch(FindStep::Previous);
    else
        return false;
    return true;
}

bool TSearchFrame::eventFilter(QObject*, QEvent* event) {
    if (event->type() != QEvent::KeyPress && event->type() != QEvent::ShortcutOverride) return false;
    const auto& press = static_cast<const QKeyEvent&>(*event);
    // Keys of the numeric pad carry an extra modifier, without which its Enter key compares equal
    // to the plain one.
    const QKeyCombination key(press.modifiers() & ~Qt::KeypadModifier, static_cast<Qt::Key>(press.key()));
    const bool next = key == QKeyCombination(Qt::Key_Return) || key == QKeyCombination(Qt::Key_Enter) ||
                      key == (Qt::ALT | Qt::Key_Right);
    const bool previous = key == (Qt::ALT | Qt::Key_Left);
    const bool closes = key == (Qt::CTRL | Qt::Key_F) || key == QKeyCombination(Qt::Key_Escape);
    if (!next && !previous && !closes) return false;
    // Accepting a ShortcutOverride makes Qt deliver the key as a normal key press instead of
    // triggering a shortcut of the window. The action waits for that key press, or one stroke
    // would run it twice.
    event->accept();
    if (event->type() == QEvent::KeyPress)
        closes ? ToggleSearch() : FindMatch(next ? FindStep::Next : FindStep::Previous);
    return true;
}

}
