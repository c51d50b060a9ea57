/*
 * Runs the find and replace dialogs of one editor control and passes their searches to it.
 * StartSearch leads to ShowSearch, which keeps at most one dialog, builds the kind asked for and
 * lets Prepare fill it. The buttons then go through Find, which either starts a new search with
 * FindAll or steps through the current one with FindMatch. The query lives in the editor's search
 * object, so the dialog compares its own fields with that to decide which of the two is due.
 * Closing a dialog saves its position and deletes it.
 */
#include "editctl/search/Searcher.h"

#include <QApplication>
#include <QCheckBox>
#include <QLineEdit>
#include <QPushButton>

#include "editctl/profiles/ViewProfiles.h"
#include "editctl/search/SearchForm.h"
#include "editctl/search/TextNames.h"
#include "editctl/view/PlainEd.h"
#include "ui/base/Lng.h"
#include "ui/controls/WindowInput.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/widgets/HistoryCombo.h"

namespace mailer::editctl {

// What both dialogs have: the search text, its options, and the search itself.
class TWMESearcher::Dialog : public SearchForm {
public:
    // Runs each time the dialog is asked for, also when it is already open, so an open dialog
    // takes over the text at the caret too.
    void Prepare(const QString& textAtCaret) {
        FillHistory(*text_, searcher_.findHistoryName_);
        // With the preference off or no text at the caret, the field stays as the filled history
        // left it.
        if (HasEditorPreference(EditorPreference::FindTextAtCaret) && !textAtCaret.isEmpty())
            text_->setEditText(textAtCaret);
        text_->setFocus();
        // Selected as a whole, so that typing replaces the old text.
        text_->lineEdit()->selectAll();
        // Sets the option for the selection to its starting state, because the signal reports only
        // later changes.
        FollowSelection();
    }

    void done(int result) override {
        // Read before the dialog closes, since it cannot be the active window afterwards. A dialog
        // closed while another window is active must not pull the focus to the editor.
        const bool hadFocus = QApplication::activeWindow() == this;
        SearchForm::done(result);
        if (hadFocus) TakeFocusBack(*editor_.window());
    }

protected:
    // A derived constructor has to create regExp_ and inSelection_, because Query and
    // FollowSelection use them without a null check.
    Dialog(TWMESearcher& searcher, const char* name, TextId caption, TextId label)
        : SearchForm(&searcher.editor_, name, caption), searcher_(searcher), editor_(searcher.editor_) {
        text_ = AddField("eText", label);
        caseSensitive_ = AddOption("cbCaseSensitive", NamedText::FinderCaseSensitive);
        wholeWords_ = AddOption("cbWholeWords", NamedText::FinderWholeWords);
        connect(&editor_, &TPlainEdW::SelectionChanged, this, [this] { FollowSelection(); });
    }

    QPushButton* AddAction(const char* name, TextId caption, std::function<void()> action) {
        QPushButton* button = AddButton(name, caption);
        connect(button, &QPushButton::clicked, this, std::move(action));
        return button;
    }

    void FillHistory(HistoryCombo& field, const std::string& name) {
        field.FillCombo(searcher_.getHistory ? searcher_.getHistory() : nullptr, name);
    }
    // Fills the field again before adding its text, because getHistory may answer with another
    // history than it did at the last fill.
    void Remember(HistoryCombo& field, const std::string& name) {
        FillHistory(field, name);
        field.AddFromCombo();
    }

    // Reads the fields afresh on each call. The replace dialog has no showAll_ box, so its queries
    // have showAll false.
    SearchQuery Query() const {
        return {.text = text_->currentText().toStdU16String(),
                .caseSensitive = caseSensitive_->isChecked(),
                .regularExpression = regExp_->isChecked(),
                .wholeWords = wholeWords_->isChecked(),
                .selectionOnly = inSelection_->isChecked(),
                .showAll = showAll_ && showAll_->isChecked()};
    }

    // Returns whether the text or the options differ from those of this dialog's last search.
    bool IsNewSearch() const { return !hasSearched_ || Query() != editor_.Search().Query(); }

    // The first click on Next calls FindAll with the query. A second click with the same text and
    // options finds nothing new and only calls FindMatch, while ticking an option in between leads
    // to FindAll again. An empty text does nothing.
    void Find(FindStep step) {
        if (text_->currentText().isEmpty()) return;
        // Decided before hasSearched_ is set, because otherwise the first search would count as a
        // repeated one if the editor still had an equal query.
        const bool isNew = IsNewSearch();
        if (isNew) Remember(*text_, searcher_.findHistoryName_);
        hasSearched_ = true;
        Report(isNew ? editor_.Search().FindAll(Query(), step) : editor_.Search().FindMatch(step));
    }

    // Tells a failed search, which has an error, from one that ran without finding anything.
    void Report(const Result<bool>& found) {
        if (!found)
            ShowError(this, found.error());
        else if (!*found)
            ShowMessage(this, Lng(Text::SearchStringNotFound, text_->currentText()), PromptIcon::Error);
    }

    TWMESearcher& searcher_;
    TPlainEdW& editor_;
    HistoryCombo* text_;
    // The derived constructors fill in those that start as null. Only the find dialog sets
    // showAll_.
    QCheckBox *caseSensitive_, *wholeWords_, *regExp_ = nullptr, *inSelection_ = nullptr, *showAll_ = nullptr;

private:
    // Without a selection the option is both disabled and unchecked, so that a query cannot ask
    // for a scope that is gone.
    void FollowSelection() {
        inSelection_->setEnabled(editor_.HasSelection());
        if (!editor_.HasSelection()) inSelection_->setChecked(false);
        // Another selection is another scope.
        if (inSelection_->isChecked()) editor_.Search().ClearSearchResults();
    }

    // The editor's query may come from an earlier dialog, so comparing queries alone does not show
    // that this dialog has searched.
    bool hasSearched_ = false;
};

class TWMESearcher::TWMEFinder final : public Dialog {
public:
    explicit TWMEFinder(TWMESearcher& searcher)
        : Dialog(searcher, "WMEFinder", NamedText::FinderCaption, NamedText::FinderLookFor) {
        regExp_ = AddOption("cbRegExp", NamedText::FinderRegExp);
        inSelection_ = AddOption("cbSearchSelection", NamedText::FinderInSelection);
        showAll_ = AddOption("cbShowAll", NamedText::FinderShowAll);
        AddAction("bFirst", NamedText::FinderFirst, [this] { Find(FindStep::First); });
        AddAction("bSearchBack", NamedText::FinderPrevious, [this] { Find(FindStep::Previous); });
        // The default button, so Enter searches forwards.
        AddAction("bSearch", NamedText::FinderNext, [this] { Find(FindStep::Next); })->setDefault(true);
        AddAction("bCancel", NamedText::FinderCancel, [this] { reject(); });
    }
};

class TWMESearcher::TWMEReplacer final : public Dialog {
public:
    explicit TWMEReplacer(TWMESearcher& searcher)
        : Dialog(searcher, "WMEReplacer", NamedText::ReplacerCaption, NamedText::ReplacerSearchFor) {
        replacement_ = AddField("eReplace", NamedText::ReplacerReplaceTo);
        FillHistory(*replacement_, searcher.replaceHistoryName_);
        regExp_ = AddOption("cbRegEx", NamedText::ReplacerRegExp);
        inSelection_ = AddOption("cbSelected", NamedText::ReplacerInSelection);
        backwards_ = AddOption("cbBackwards", NamedText::ReplacerBackwards);
        AddAction("bSkip", NamedText::ReplacerNext, [this] { Find(Step()); })->setDefault(true);
        AddAction("bReplace", NamedText::ReplacerReplace, [this] { Replace(); });
        AddAction("bReplaceAll", NamedText::ReplacerReplaceAll, [this] { ReplaceAll(); });
        AddAction("bCancel", NamedText::FinderCancel, [this] { reject(); });
    }

private:
    FindStep Step() const { return backwards_->isChecked() ? FindStep::Previous : FindStep::Next; }

    std::u16string TakeReplacement() {
        Remember(*replacement_, searcher_.replaceHistoryName_);
        return replacement_->currentText().toStdU16String();
    }

    // A new search only shows its first match.
    void Replace() {
        if (!IsNewSearch()) {
            const Result<bool> replaced =
                editor_.Editor().ReplaceMatchAtCaret(TakeReplacement(), backwards_->isChecked());
            // Only an error ends the step here. A false result goes on to Find, which moves to the
            // next match.
            if (!replaced) return Report(replaced);
        }
        Find(Step());
    }

    void ReplaceAll() {
        if (text_->currentText().isEmpty()) return;
        Remember(*text_, searcher_.findHistoryName_);
        // Find is not involved here, so the query has to be handed to the editor before it
        // replaces.
        editor_.Search().SetQuery(Query());
        // The dialog may be destroyed while the editor asks its questions. After that no member
        // may be touched, so the pointer is tested first.
        const QPointer<QDialog> alive(this);
        const Result<bool> found =
            editor_.Editor().ReplaceAll(TakeReplacement(), backwards_->isChecked() ? -1 : 1);
        if (!alive) return;
        activateWindow(); // The questions belong to the editor, so its window is active now.
        Report(found);
    }

    HistoryCombo* replacement_;
    QCheckBox* backwards_;
};

// The dialogs of all windows open where the last one was closed.
constexpr std::string_view kPlaceSection = "\\TextSearch";

TWMESearcher::TWMESearcher(TPlainEdW& editor, std::string findHistoryName, std::string replaceHistoryName)
    : QObject(&editor),
      editor_(editor),
      findHistoryName_(std::move(findHistoryName)),
      replaceHistoryName_(std::move(replaceHistoryName)) {
    connect(&editor, &TPlainEdW::StartSearch, this, &TWMESearcher::ShowSearch);
}

// The dialog refers to this object, so it has to go first. If it is already deleted, the QPointer
// is null and nothing happens.
TWMESearcher::~TWMESearcher() { delete dialog_; }

void TWMESearcher::ShowSearch(bool replace, const QString& textAtCaret) {
    replace = replace && !editor_.IsReadOnly();
    // Rejecting emits finished, whose handler below clears dialog_, so the next test finds none
    // and builds the other kind.
    if (dialog_ && showsReplace_ != replace) dialog_->reject();
    if (!dialog_) {
        showsReplace_ = replace;
        dialog_ = replace ? static_cast<Dialog*>(new TWMEReplacer(*this)) : new TWMEFinder(*this);
        dialog_->setAttribute(Qt::WA_DeleteOnClose);
        // Clearing the pointer here, rather than waiting for the deletion, lets ShowSearch build a
        // new dialog at once.
        connect(dialog_, &QDialog::finished, this, [this] {
            if (dialog_) SaveFormSizes(*dialog_, kPlaceSection, {}, FormKeeps::Position);
            dialog_.clear();
        });
        LoadFormSizes(*dialog_, kPlaceSection, {}, FormKeeps::Position);
    }
    // The cast holds because dialog_ is set only above, to one of the two classes derived from
    // Dialog.
    static_cast<Dialog&>(*dialog_).Prepare(textAtCaret);
    dialog_->show();
    dialog_->raise();
    dialog_->activateWindow();
}

}
