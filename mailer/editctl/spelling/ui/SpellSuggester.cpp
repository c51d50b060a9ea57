/*
 * Asks the user what to do with one misspelled word and offers suggestions, dictionaries and
 * options for it. Ask may be called repeatedly on one object: it loads the word, fills the
 * suggestions, runs the dialog and returns the button as a Choice. After Change or Change All the
 * caller fetches the text with Replacement. Changes to dictionaries or options add up in
 * hasChangedRules_, which tells the caller to check the text again.
 */
#include "editctl/spelling/ui/SpellSuggester.h"

#include <QComboBox>
#include <QFormLayout>
#include <QLineEdit>
#include <QListWidget>
#include <algorithm>

#include "editctl/spelling/Languages.h"
#include "editctl/spelling/ui/Controls.h"
#include "editctl/spelling/ui/SpellDialogs.h"
#include "editctl/spelling/ui/TextNames.h"
#include "store/config/Settings.h"
#include "ui/dialogs/FormPlacement.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/RunningDialogs.h"
#include "ui/shell/Services.h"

namespace mailer::editctl {

namespace {

constexpr std::size_t kMaxSuggestions = 32;
constexpr int kFirstDepth = 50;

}

std::vector<std::string> CaptionsOf(const std::vector<IWMEUserDictionary*>& dictionaries) {
    std::vector<std::string> captions;
    for (const IWMEUserDictionary* each : dictionaries) {
        const std::string language = each->GetLanguage();
        // A language name is enough while just one dictionary has that language. For languages X,
        // Y, Y the first gets its language caption and the other two their own names. The order is
        // kept, so a caption's position is also the dictionary's position.
        const bool isUnique =
            std::ranges::count(dictionaries, language, &IWMEUserDictionary::GetLanguage) == 1;
        captions.push_back(isUnique ? LanguageCaption(language) : each->GetName());
    }
    return captions;
}

TWMESpellSuggester::TWMESpellSuggester(QWidget* owner, Services& services, TWMESpellCentre& centre,
                                       LanguageIndexes languages, bool hidesIgnore)
    : QDialog(owner),
      services_(services),
      centre_(centre),
      languages_(std::move(languages)),
      dictionaries_(centre.UserDictionariesOf(languages_)),
      word_(MakeNamed<QLineEdit>("eWordW")),
      change_(MakeNamed<QLineEdit>("eChangeW")),
      suggestions_(MakeNamed<QListWidget>("lSuggest")),
      dictionary_(MakeNamed<QComboBox>("cbLex")) {
    setObjectName("WMESpellSuggester");
    setWindowTitle(Lng(NamedText::SpSuggesterCaption));
    auto* form = new QFormLayout;
    form->addRow(Lng(NamedText::SpNotInDictionary), word_);
    form->addRow(Lng(NamedText::SpChangeTo), change_);
    form->addRow(Lng(NamedText::SpSuggestions), suggestions_);
    // The label text carries the "&" of its shortcut key, which does not belong in a spoken name.
    suggestions_->setAccessibleName(Lng(NamedText::SpSuggestions).remove(u'&'));
    form->addRow(Lng(NamedText::SpAddWordsTo), dictionary_);

    auto* buttons = new QVBoxLayout;
    const auto addChoice = [&](const char* name, TextId caption, Choice choice) {
        // The choice travels as the dialog's result code and is cast back in Ask.
        return AddActionButton(*buttons, name, caption, [this, choice] { done(static_cast<int>(choice)); });
    };
    if (!hidesIgnore) {
        addChoice("bIgnore", NamedText::SpIgnore, Choice::Ignore);
        addChoice("bIgnoreAll", NamedText::SpIgnoreAll, Choice::IgnoreAll);
    }
    QPushButton* change = addChoice("bChange", NamedText::SpChange, Choice::Change);
    addChoice("bChangeAll", NamedText::SpChangeAll, Choice::ChangeAll);
    AddActionButton(*buttons, "bAdd", NamedText::SpAdd, [this] {
        AddWord();
    })->setEnabled(!dictionaries_.empty());
    AddActionButton(*buttons, "bSuggest", NamedText::SpSuggest, [this] { FillSuggestions(kNoDepth); });
    QPushButton* undo =
        AddActionButton(*buttons, "bUndo", NamedText::SpUndo, [this] { word_->setText(firstWord_); });
    buttons->addStretch();
    // Collected with |= so that a later dialog that is cancelled does not erase an earlier change.
    AddActionButton(*buttons, "bOptions", NamedText::SpOptions,
                    [this] { hasChangedRules_ |= ShowSpellOptions(this, centre_, services_.config); });
    AddActionButton(*buttons, "bDictionaries", NamedText::SpDictionaries,
                    [this] { hasChangedRules_ |= ShowDictionaryEditor(this, centre_, services_.config); });
    addChoice("bCancel", NamedText::SpCancel, Choice::Cancel);
    auto* layout = new QHBoxLayout(this);
    layout->addLayout(form, 1);
    layout->addLayout(buttons);
    // Enter in an edit field then triggers Change.
    change->setDefault(true);

    connect(word_, &QLineEdit::textChanged, this,
            [this, undo] { undo->setEnabled(word_->text() != firstWord_); });
    // Selecting a suggestion copies it to the replacement field; when the list loses its current
    // row, the field falls back to the word.
    connect(suggestions_, &QListWidget::currentTextChanged, this,
            [this](const QString& text) { change_->setText(text.isEmpty() ? word_->text() : text); });
    // The row may be selected already while another word has been typed.
    connect(suggestions_, &QListWidget::itemPressed, this,
            [this](const QListWidgetItem* item) { change_->setText(item->text()); });
    connect(suggestions_, &QListWidget::itemDoubleClicked, change, &QPushButton::click);

    const Settings& settings = services.settings;
    ListDictionaries(settings.Get<"Editor/LastSpellDicIndex">());
    const QPoint place(settings.Get<"Editor/LastSpellDlgPosX">(), settings.Get<"Editor/LastSpellDlgPosY">());
    // Only the position is restored, and not if the stored x is negative or unset.
    if (place.x() >= 0 && place.x() != setting_tables::kUnset) PlaceFormOnScreen(*this, {place, QSize()});
}

void TWMESpellSuggester::ListDictionaries(int selected) {
    for (const std::string& caption : CaptionsOf(dictionaries_))
        dictionary_->addItem(QString::fromStdString(caption));
    dictionary_->setEnabled(!dictionaries_.empty());
    // The stored index may come from a longer list, so an index outside this one leaves the box as
    // it is.
    if (selected >= 0 && selected < dictionary_->count()) dictionary_->setCurrentIndex(selected);
}

TWMESpellSuggester::Choice TWMESpellSuggester::Ask(const QString& word) {
    firstWord_ = word;
    // QLineEdit emits textChanged only for a real change. Clearing first makes sure that Undo is
    // updated against the new firstWord_, even if the field already held this word after an edit.
    word_->clear();
    word_->setText(word);
    FillSuggestions(kFirstDepth);
    // The replacement is focused and selected, so typing overwrites it at once.
    change_->setFocus();
    change_->selectAll();
    RunLocalDialog(*this);
    if (!parentWidget()) { // The window has gone, and the text with it.
        // Callers recheck the text when this flag is set, so it is cleared to keep them away from
        // a text that no longer exists.
        hasChangedRules_ = false;
        return Choice::Cancel;
    }
    const auto choice = static_cast<Choice>(result());

    Settings& settings = services_.settings;
    const QPoint place = PlaceOfForm(*this).topLeft();
    // The dialog may be shown again for the next word, so it is put back where the user left it.
    PlaceFormOnScreen(*this, {place, QSize()});
    settings.Set<"Editor/LastSpellDlgPosX">(place.x());
    settings.Set<"Editor/LastSpellDlgPosY">(place.y());
    if (choice != Choice::Cancel) settings.Set<"Editor/LastSpellDicIndex">(dictionary_->currentIndex());
    return choice;
}

QString TWMESpellSuggester::Replacement() const { return change_->text(); }

void TWMESpellSuggester::FillSuggestions(int depth) {
    suggestions_->clear();
    // Set before the list is filled, so the word itself remains as the replacement when there are
    // no suggestions. Otherwise selecting row 0 at the end overwrites it with the first one.
    change_->setText(word_->text());
    for (const std::string& each :
         centre_.Suggest(languages_, word_->text().toStdString(), kMaxSuggestions, depth))
        suggestions_->addItem(QString::fromStdString(each));
    suggestions_->setCurrentRow(0);
}

void TWMESpellSuggester::AddWord() {
    // Adds the word as edited in the field, which may differ from the one asked about. With no
    // dictionary the index would be -1 and `at` would throw, hence the disabled button.
    const Status added =
        centre_.AddWord(*dictionaries_.at(dictionary_->currentIndex()), {word_->text().toStdString()});
    // After a failure the dialog stays open, so the user can pick another dictionary or answer.
    if (!added) return ShowError(this, added.error());
    hasChangedRules_ = true;
    done(static_cast<int>(Choice::Added));
}

}
