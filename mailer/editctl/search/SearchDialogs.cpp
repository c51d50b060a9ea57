/*
 * Builds the modal find and replace dialogs with one constructor and hands their contents back as
 * a query. The replace controls exist only if the constructor is told to make them. The buttons
 * all close the dialog through done(), which records the texts unless the result is Rejected; the
 * caller then reads the query and the replacement.
 */
#include "editctl/search/SearchDialogs.h"

#include <QCheckBox>
#include <QPushButton>

#include "editctl/search/TextNames.h"
#include "ui/base/Lng.h"
#include "ui/widgets/HistoryCombo.h"

namespace mailer::editctl {

TSearchDlg::TSearchDlg(QWidget* parent, std::shared_ptr<TInputHistory> history, bool replaces)
    : SearchForm(parent, replaces ? "ReplaceDlg" : "SearchDlg",
                 replaces ? NamedText::ReplaceDlgCaption : NamedText::SearchDlgCaption) {
    text_ = AddField("eText", NamedText::SearchDlgText);
    text_->FillCombo(history, "SearchText");
    caseSensitive_ = AddOption("cbCase", NamedText::FinderCaseSensitive);
    wholeWords_ = AddOption("cbWords", NamedText::FinderWholeWords);
    QPushButton* ok = AddButton("bOK", NamedText::SearchDlgOk);
    ok->setDefault(true);
    connect(ok, &QPushButton::clicked, this, &QDialog::accept);
    if (replaces) {
        replacement_ = AddField("eReplace", NamedText::ReplaceDlgWith);
        replacement_->FillCombo(history, "ReplaceText");
        prompt_ = AddOption("cbPrompt", NamedText::ReplaceDlgPrompt);
        prompt_->setChecked(true);
        // Ends with a result that is neither Accepted nor Rejected, so the caller can tell it from
        // OK while done() still records the texts.
        connect(AddButton("bReplaceAll", NamedText::ReplaceDlgAll), &QPushButton::clicked, this,
                [this] { done(TReplaceDlg::kReplaceAll); });
    }
    connect(AddButton("bCancel", NamedText::FinderCancel), &QPushButton::clicked, this, &QDialog::reject);
}

void TSearchDlg::SetText(const QString& text) { text_->setEditText(text); }

SearchQuery TSearchDlg::Query() const {
    return {.text = text_->currentText().toStdU16String(),
            .caseSensitive = caseSensitive_->isChecked(),
            .wholeWords = wholeWords_->isChecked()};
}

void TSearchDlg::done(int result) {
    if (result != Rejected) text_->AddFromCombo();
    // The replacement field is null in a plain find dialog.
    if (result != Rejected && replacement_) replacement_->AddFromCombo();
    QDialog::done(result);
}

// TReplaceDlg passes true for `replaces`, so both pointers are set here.
QString TReplaceDlg::Replacement() const { return replacement_->currentText(); }
bool TReplaceDlg::PromptsOnReplace() const { return prompt_->isChecked(); }

}
