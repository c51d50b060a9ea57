#include "editor/html/RichSearch.h"

#include <QTextEdit>

#include "core/Texts.h"
#include "editctl/search/SearchDialogs.h"
#include "editctl/view/Utf16.h"
#include "editor/html/RichDocument.h"
#include "editor/html/TextNames.h"
#include "html/richtext/TextQueries.h"
#include "ui/base/Lng.h"
#include "ui/dialogs/MessageBoxes.h"

namespace mailer::editor {

namespace {

using editctl::TReplaceDlg;
using editctl::TSearchDlg;

// Runs a dialog, and takes its text and options unless it is cancelled.
int Ask(TSearchDlg& dialog, const QTextCursor& caret, QString& text, QTextDocument::FindFlags& flags) {
    const QString atCaret = caret.hasSelection()
                                ? caret.selectedText().section(QChar::ParagraphSeparator, 0, 0)
                                : html::GetWordAtCaret(caret);
    dialog.SetText(atCaret.isEmpty() ? text : WithoutReservedCharacters(atCaret));
    const int answer = dialog.exec();
    const editctl::SearchQuery query = dialog.Query();
    if (answer == QDialog::Rejected || query.text.empty()) return QDialog::Rejected;
    text = editctl::ToQString(query.text);
    flags.setFlag(QTextDocument::FindCaseSensitively, query.caseSensitive);
    flags.setFlag(QTextDocument::FindWholeWords, query.wholeWords);
    return answer;
}

}

void RichSearch::ShowFindDialog() {
    TSearchDlg dialog(&editor_, getHistory ? getHistory() : nullptr);
    if (Ask(dialog, editor_.textCursor(), text_, flags_) == QDialog::Rejected) return;
    replacement_.reset();
    FindNext(false);
}

void RichSearch::ShowReplaceDialog() {
    TReplaceDlg dialog(&editor_, getHistory ? getHistory() : nullptr);
    const int answer = Ask(dialog, editor_.textCursor(), text_, flags_);
    if (answer == QDialog::Rejected) return;
    replacement_ = WithoutReservedCharacters(dialog.Replacement());
    prompts_ = dialog.PromptsOnReplace();
    QTextCursor start = editor_.textCursor();
    start.setPosition(answer == TReplaceDlg::kReplaceAll ? 0 : start.selectionStart());
    editor_.setTextCursor(start);
    answer == TReplaceDlg::kReplaceAll ? ReplaceAll() : FindNext(false);
}

void RichSearch::FindNext(bool backwards) {
    if (text_.isEmpty()) return ShowFindDialog();
    const QTextDocument& document = *editor_.document();
    const QTextDocument::FindFlags flags = backwards ? flags_ | QTextDocument::FindBackward : flags_;
    QTextCursor found = document.find(text_, editor_.textCursor(), flags);
    if (found.isNull()) found = document.find(text_, backwards ? document.characterCount() - 1 : 0, flags);
    if (found.isNull()) return ReportNotFound();
    if (replacement_ && !backwards) Replace(found);
    editor_.setTextCursor(found);
}

bool RichSearch::Replace(QTextCursor& match) {
    if (prompts_) {
        editor_.setTextCursor(match);
        const Answer answer = ShowConfirmation(&editor_, {.text = GetLng(NamedText::HeReplaceThis),
                                                          .buttons = Buttons::YesNoCancel,
                                                          .icon = PromptIcon::Question,
                                                          .preset = Answer::Yes});
        if (answer != Answer::Yes) return answer == Answer::No;
    }
    const QTextCharFormat format = match.charFormat();
    match.beginEditBlock();
    match.removeSelectedText();
    match.insertText(*replacement_, format);
    match.endEditBlock();
    return true;
}

void RichSearch::ReplaceAll() {
    const QTextDocument& document = *editor_.document();
    QTextCursor found = document.find(text_, 0, flags_), step = editor_.textCursor();
    if (found.isNull()) return ReportNotFound();
    // Qt cannot paint in the middle of an undo step, so each confirmed replacement is its own.
    if (!prompts_) step.beginEditBlock();
    while (!found.isNull() && Replace(found)) found = document.find(text_, found, flags_);
    if (!prompts_) step.endEditBlock();
}

void RichSearch::ReportNotFound() {
    ShowMessage(&editor_, Lng(Text::SearchStringNotFound, text_), PromptIcon::Warning);
}

}
