/*
 * Tests the search dialogs and the search bar against a real editor control. The fixture supplies
 * an editor and a history and finds controls by their object names, so renaming a control in the
 * dialogs breaks these tests. The checks look at the caret, the text and the history after
 * simulated clicks and keys.
 */
#include <QCheckBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>

#include "editctl/search/SearchDialogs.h"
#include "editctl/search/SearchFrame.h"
#include "editctl/search/Searcher.h"
#include "support/Modal.h"
#include "ui/widgets/HistoryCombo.h"

namespace mailer::editctl {
namespace {

using Texts = std::vector<std::string>;

struct SearchWindows : testing::Test {
    std::shared_ptr<TInputHistory> history = std::make_shared<TInputHistory>();
    TPlainEdW editor;

    static void Set(QWidget& window, const char* field, const char* text) {
        window.findChild<QComboBox*>(field)->setEditText(text);
    }
    // QAbstractButton covers push buttons, tool buttons and check boxes alike; on a check box the
    // click toggles it.
    static void Click(QWidget& window, const char* button) {
        window.findChild<QAbstractButton*>(button)->click();
    }
    QDialog& Open(const char* command, const char* name) {
        (new TWMESearcher(editor, "SearchText", "ReplaceText"))->getHistory = [this] { return history; };
        editor.ExecCommand(command);
        return *editor.findChild<QDialog*>(name);
    }
};

TEST_F(SearchWindows, TheFindDialogStartsWithTheWordAtTheCaretAndWalksTheMatches) {
    editor.SetText(u"cat dog\ncat");
    QDialog& dialog = Open("StartSearch", "WMEFinder");
    // The text has two matches, so the third click wraps round to the first. The field is never
    // filled in here: "cat" comes from the caret.
    for (const int line : {0, 1, 0}) {
        Click(dialog, "bSearch");
        EXPECT_EQ(editor.Caret().Position().line, line);
    }
    Set(dialog, "eText", "bird");
    bool told = false;
    // Registered before the click, because the message is modal and the click does not return
    // until it is closed.
    WhenOpen([&](QWidget& message) { told = message.close(); });
    Click(dialog, "bFirst");
    EXPECT_TRUE(told);
    EXPECT_EQ(history->GetHistory("SearchText"), (Texts{"bird", "cat"}));
}

TEST_F(SearchWindows, ReplaceGoesPastItsOwnTextAndReplaceAllKeepsToTheSelection) {
    editor.SetText(u"a1 a2 a3 a4");
    QDialog& dialog = Open("StartReplace", "WMEReplacer");
    Set(dialog, "eText", "a(\\d)");
    // $1 stands for the captured digit and $$ for a dollar sign, so a1 becomes a1$. The result
    // still matches the pattern, which shows that the search moves past it.
    Set(dialog, "eReplace", "a$1$$");
    Click(dialog, "cbRegEx");
    for (int i = 0; i < 3; ++i) Click(dialog, "bReplace"); // the first click only finds
    EXPECT_EQ(editor.GetText(), "a1$ a2$ a3 a4");

    // Columns 4 to 10 of the new text hold "a2$ a3", so a1 and a4 must stay as they are.
    editor.Caret().Select(TextSpan::OnLine(0, 4, 10));
    Click(dialog, "cbSelected");
    Set(dialog, "eReplace", "<$1>");
    WhenOpen([](QWidget& report) { report.close(); });
    Click(dialog, "bReplaceAll");
    EXPECT_EQ(editor.GetText(), "a1$ <2>$ <3> a4");
    EXPECT_EQ(editor.Editor().ToUndo()->GetUndoCaption(), "Undo 2 replaces");
}

TEST_F(SearchWindows, TheBarSearchesWhileTypingAndShowsFailures) {
    editor.SetText(u"one two\ntwo");
    TSearchFrame bar;
    bar.SetEditor(&editor);
    bar.SetHistory(history);
    EXPECT_TRUE(bar.HandleCommand("Find"_id));
    auto& field = *bar.findChild<QComboBox*>("eSearchComboBox");
    const QColor normal = field.palette().color(QPalette::Base);
    QTest::keyClicks(&field, "two");
    // No Return has been sent yet, so only the typing timer can move the caret. The minute is an
    // upper limit; the wait ends as soon as the caret arrives.
    ASSERT_TRUE(QTest::qWaitFor([&] { return editor.Caret().Position() == TextPos{0, 4}; }, 60'000));
    QTest::keyClick(&field, Qt::Key_Return);
    EXPECT_EQ(editor.Caret().Position(), (TextPos{1, 0}));

    Click(bar, "cbSearchRegEx");
    // An unclosed parenthesis makes the pattern invalid, and Return searches at once instead of
    // waiting for the timer.
    QTest::keyClicks(&field, "(");
    QTest::keyClick(&field, Qt::Key_Return);
    EXPECT_NE(field.palette().color(QPalette::Base), normal);
    EXPECT_TRUE(bar.findChild<QLabel*>("lSearchProblem")->text().contains("parenthesis"));
    QTest::keyClick(&field, Qt::Key_F, Qt::ControlModifier);
    EXPECT_TRUE(bar.isHidden());
    EXPECT_EQ(field.palette().color(QPalette::Base), normal);
    // The failed pattern is missing because only a found text is recorded.
    EXPECT_EQ(history->GetHistory("SearchText"), Texts{"two"});
}

TEST_F(SearchWindows, TheBarsCommandsGoOnWithTheSearchOfADialog) {
    editor.SetText(u"one two\none two");
    TSearchFrame bar;
    bar.SetEditor(&editor);
    QDialog& dialog = Open("StartReplace", "WMEReplacer");
    Set(dialog, "eText", "two");
    Click(dialog, "bSkip");
    dialog.reject();
    for (const bool isShown : {false, true}) {
        if (isShown) bar.show();
        bar.HandleCommand("FindNext"_id);
        EXPECT_EQ(editor.Caret().Position(), (TextPos{!isShown, 4})) << isShown;
    }
}

TEST_F(SearchWindows, TheModalDialogCollectsItsOptions) {
    TReplaceDlg dialog(nullptr, history);
    dialog.SetText("cats");
    Set(dialog, "eReplace", "dogs");
    // The dialog is never run with exec(); the click on the button still reaches done(), which
    // sets the result and fills the history.
    for (const char* button : {"cbWords", "bReplaceAll"}) Click(dialog, button);
    EXPECT_EQ(dialog.result(), TReplaceDlg::kReplaceAll);
    EXPECT_EQ(dialog.Query(), (SearchQuery{.text = u"cats", .wholeWords = true}));
    EXPECT_EQ(history->GetHistory("ReplaceText"), Texts{"dogs"});
}

}
}
