/*
 * Shows a dialog in which user dictionaries can be viewed, edited, imported and exported. Choosing
 * a dictionary lists its entries, and choosing an entry copies it into the edit fields. Changes go
 * through the spelling centre, and after a success the whole list is read again instead of being
 * patched. The rows of list_ run parallel to entries_, and those of files_ follow the order of the
 * centre's dictionaries. ShowDictionaryEditor remembers the chosen dictionary and tells its caller
 * whether anything was changed.
 */
#include <QComboBox>
#include <QDialog>
#include <QFormLayout>
#include <QLabel>
#include <QLineEdit>
#include <QListWidget>
#include <bit>

#include "core/StoredFiles.h"
#include "core/Texts.h"
#include "editctl/spelling/DictionaryText.h"
#include "editctl/spelling/Languages.h"
#include "editctl/spelling/SpellCentre.h"
#include "editctl/spelling/ui/Controls.h"
#include "editctl/spelling/ui/SpellDialogs.h"
#include "editctl/spelling/ui/TextNames.h"
#include "message/charsets/Charset.h"
#include "store/config/ConfigDB.h"
#include "ui/base/OutsideText.h"
#include "ui/dialogs/FileDialogs.h"
#include "ui/dialogs/MessageBoxes.h"
#include "ui/dialogs/RunningDialogs.h"

namespace mailer::editctl {

namespace {

// In the order of the bits of EntryType.
constexpr TextId kActions[] = {NamedText::SpActionIgnore,          NamedText::SpActionAuto,
                               NamedText::SpActionAutoCase,        NamedText::SpActionConditional,
                               NamedText::SpActionConditionalCase, NamedText::SpActionExclude};

class TWMEDictionaryEditor final : public QDialog {
public:
    TWMEDictionaryEditor(QWidget* owner, TWMESpellCentre& centre, const std::string& selected)
        : QDialog(owner), centre_(centre) {
        setObjectName("WMEDictionaryEditor");
        setWindowTitle(Lng(NamedText::SpDictionariesCaption));
        language_->setObjectName("lLang");
        list_->setUniformItemSizes(true);
        // The & marks a keyboard mnemonic in the caption and does not belong in a name that is
        // read aloud.
        list_->setAccessibleName(Lng(NamedText::SpWords).remove(u'&'));
        for (const TextId action : kActions) action_->addItem(Lng(action));
        for (const IWMEUserDictionary* each : centre.UserDictionaries())
            files_->addItem(QString::fromStdString(each->GetName()));
        // A name that no longer exists leaves the combo box on its first entry.
        if (const int row = files_->findText(QString::fromStdString(selected)); row >= 0)
            files_->setCurrentIndex(row);

        form_->addRow(Lng(NamedText::SpFile), files_);
        form_->addRow(Lng(NamedText::SpLanguage), language_);
        form_->addRow(Lng(NamedText::SpWords), word_);
        form_->addRow(QString(), list_);
        form_->addRow(Lng(NamedText::SpAction), action_);
        form_->addRow(Lng(NamedText::SpOtherWord), other_);
        auto* buttons = new QVBoxLayout;
        QPushButton* add = AddActionButton(*buttons, "bAdd", NamedText::SpAddWord, [this] { AddWord(); });
        // Without a dictionary these buttons stay disabled, because their handlers use
        // Dictionary(), where at() throws for the index -1.
        for (QPushButton* button :
             {add, AddActionButton(*buttons, "bDelete", NamedText::SpDeleteWord, [this] { DeleteWord(); }),
              AddActionButton(*buttons, "bImport", NamedText::SpImport, [this] { Import(); }),
              AddActionButton(*buttons, "bExport", NamedText::SpExport, [this] { Export(); })})
            button->setEnabled(files_->count() > 0);
        buttons->addStretch();
        AddActionButton(*buttons, "bClose", NamedText::SpClose, [this] { accept(); });
        add->setDefault(true); // Enter in the word's field must not close the dialog without adding it.
        auto* layout = new QHBoxLayout(this);
        layout->addLayout(form_, 1);
        layout->addLayout(buttons);

        // Connected only after the combo box is filled, so that filling it does not call
        // ShowDictionary; the call below makes the first listing.
        connect(files_, &QComboBox::currentIndexChanged, this, [this] { ShowDictionary(); });
        connect(list_, &QListWidget::currentRowChanged, this, &TWMEDictionaryEditor::ShowRow);
        ShowDictionary();
        word_->setFocus();
        resize(520, 400);
    }

    bool IsModified() const { return isModified_; }
    std::string SelectedName() const { return files_->currentText().toStdString(); }

private:
    IWMEUserDictionary& Dictionary() const { return *centre_.UserDictionaries().at(files_->currentIndex()); }
    std::string Word() const { return word_->text().trimmed().toStdString(); }

    void ShowDictionary() {
        // Type 1 alone means that there is no action to choose, so both rows are hidden. The SSCE
        // dictionaries report 63 and show them.
        const bool hasTypes = files_->count() > 0 && Dictionary().GetSupportedTypes() != 1;
        form_->setRowVisible(action_, hasTypes);
        form_->setRowVisible(other_, hasTypes);
        if (files_->count() == 0) return;
        language_->setText(QString::fromStdString(LanguageCaption(Dictionary().GetLanguage())));
        ListEntries({}, 0);
    }

    // Selects `word`, or else the row nearest to `row`.
    void ListEntries(const std::string& word, int row) {
        Result<std::vector<DictionaryEntry>> entries = centre_.GetWords(Dictionary());
        if (!entries) ShowError(this, entries.error());
        // entries_ is emptied before the list because clearing the list can emit
        // currentRowChanged, and ShowRow reads entries_. For the same reason it is filled again
        // before the new rows are added.
        entries_.clear();
        list_->clear();
        entries_ = std::move(entries).ValueOr({});
        QStringList words;
        for (const DictionaryEntry& entry : entries_) {
            if (entry.word == word) row = static_cast<int>(words.size());
            words.append(QString::fromStdString(entry.word));
        }
        list_->addItems(words);
        // The inner max comes first so that an empty list ends up at -1, which is no row. With
        // five rows, 7 becomes 4.
        list_->setCurrentRow(std::min(std::max(row, 0), list_->count() - 1));
        // Needed when the row number did not change, because Qt then sends no signal.
        ShowRow(list_->currentRow());
    }

    void ShowRow(int row) {
        const DictionaryEntry entry =
            row >= 0 && row < std::ssize(entries_) ? entries_[row] : DictionaryEntry();
        word_->setText(QString::fromStdString(entry.word));
        // The lowest set bit is the row: type 8 selects row 3. The remainder keeps the index
        // inside the combo box for a type without a listed action.
        action_->setCurrentIndex(std::countr_zero(static_cast<std::uint32_t>(entry.type)) % action_->count());
        other_->setText(QString::fromStdString(entry.otherWord));
    }

    void Changed(const Status& outcome) {
        // After a failure the list and the fields stay as they are, so the input can be corrected.
        if (!outcome) return ShowError(this, outcome.error());
        isModified_ = true;
        // Both arguments are read before the list is rebuilt. An added word is found again and
        // selected; a deleted one is not, so the same row number is used, which now holds the next
        // word.
        ListEntries(Word(), list_->currentRow());
    }

    void AddWord() {
        if (Word().empty()) return;
        Changed(centre_.AddWord(Dictionary(), {Word(), static_cast<EntryType>(1u << action_->currentIndex()),
                                               other_->text().trimmed().toStdString()}));
    }

    // A listed word is deleted as it is stored, also with white space around it.
    void DeleteWord() {
        const bool isListed = list_->currentItem() && list_->currentItem()->text() == word_->text();
        Changed(centre_.DeleteWord(Dictionary(), isListed ? word_->text().toStdString() : Word()));
    }

    void Import() {
        TOpenDialog dialog;
        dialog.title = Lng(Text::ImportDictionary);
        dialog.filter = Lng(Text::TextFilesTxtTxtAll);
        dialog.defaultExtension = "txt";
        if (!dialog.Execute(this)) return;
        const Result<std::string> rawText = PlainFiles().Read(dialog.fileName.toStdString());
        if (!rawText) return ShowError(this, rawText.error());
        const auto entries =
            ImportDictionaryText(*rawText, DictionaryTextCodePage(Dictionary().GetLanguage()));
        const Result<std::size_t> refused = centre_.AddWords(Dictionary(), entries);
        if (!refused) return ShowError(this, refused.error());
        // Refreshes the list before the report appears, and marks the dialog as modified even if
        // every entry was refused. Of 10 entries with 2 refused, the report gets the numbers 8 and
        // 2.
        Changed({});
        ShowMessage(this, Lng(NamedText::SpImported, entries.size() - *refused, *refused));
    }

    void Export() {
        // The place of the UTF-8 filter, which is appended last. It must change if the text before
        // it gains or loses a filter.
        constexpr int kUtf8Filter = 3;
        TSaveDialog dialog;
        dialog.title = Lng(Text::ExportDictionary);
        dialog.filter = Lng(Text::TextFilesTxtTxtAll) + u'|' + Lng(NamedText::SpUtf8Files);
        dialog.defaultExtension = "txt";
        if (!dialog.Execute(this)) return;
        const Result<std::vector<DictionaryEntry>> entries = centre_.GetWords(Dictionary());
        if (!entries) return ShowError(this, entries.error());
        const ExportedDictionary text = ExportDictionaryText(
            *entries, dialog.filterIndex == kUtf8Filter ? Utf8Charset()
                                                        : DictionaryTextCodePage(Dictionary().GetLanguage()));
        const Status saved =
            PlainFiles().Replace(dialog.fileName.toStdString(), text.rawText, platform::Previous::Drop);
        if (!saved) return ShowError(this, saved.error());
        QString report = Lng(NamedText::SpExported, text.written);
        // The file has been written even if some entries were refused; the report then becomes a
        // warning.
        if (text.refused > 0) report += u'\n' + Lng(NamedText::SpNotExported, text.refused);
        ShowMessage(this, report, text.refused > 0 ? PromptIcon::Warning : PromptIcon::Information);
    }

    TWMESpellCentre& centre_;
    std::vector<DictionaryEntry> entries_;
    bool isModified_ = false;
    // These objects have no parent at first. Installing the layouts on the dialog hands them over
    // to it, and the dialog deletes them.
    QFormLayout* const form_ = new QFormLayout;
    QComboBox* const files_ = MakeNamed<QComboBox>("cbLex");
    QLabel* const language_ = MakeLiteralLabel({});
    QLineEdit* const word_ = MakeNamed<QLineEdit>("eWordW");
    QListWidget* const list_ = MakeNamed<QListWidget>("lWords");
    QComboBox* const action_ = MakeNamed<QComboBox>("cbAction");
    QLineEdit* const other_ = MakeNamed<QLineEdit>("eOtherW");
};

}

bool ShowDictionaryEditor(QWidget* owner, TWMESpellCentre& centre, TConfigDB& config) {
    TWMEDictionaryEditor dialog(owner, centre,
                                config.Single<TSpellerConfigBlock>().Get(TSpellerConfigBlock::kSettings));
    RunLocalDialog(dialog);
    // The choice is stored however the dialog was closed, also when no entry was changed.
    config.Single<TSpellerConfigBlock>().Set(TSpellerConfigBlock::kSettings, dialog.SelectedName());
    if (const Status stored = config.WriteChanged(); !stored)
        ShowError(dialog.parentWidget(), stored.error());
    return dialog.IsModified();
}

}
