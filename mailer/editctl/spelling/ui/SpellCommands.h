#pragma once

#include <QObject>

#include "editctl/spelling/SpellCentre.h"
#include "editctl/spelling/SpellTarget.h"
#include "ui/controls/CommandTable.h"

namespace mailer {
struct Services;
}

namespace mailer::editctl {

// Carries out the spelling commands of a collection for one editor, and fills their lists. The collection
// declares them as "MEdit" does, and must outlive this object.
//
//     spelling_.SetTarget(target_); // a PlainSpellTarget, for example
//     menu = spelling_.PreparePopup() ? "MEdit_MisspelledPopup"_id : "MEdit_TextPopup"_id;
class SpellCommands final : public QObject, private IDynamicItemProvider {
    Q_OBJECT
public:
    // `owner` is the parent of the dialogs. The languages start as those of the setting "Editor/Languages".
    SpellCommands(Services& services, TPropertyCollection& commands, QWidget& owner);
    ~SpellCommands() override;

    // Call it before any command can run, and again whenever the editor is replaced. That may happen while a
    // check has a dialog open, so the check shares the ownership of the text, which `text` is for.
    void SetTarget(SpellTarget& target, std::shared_ptr<void> text = {});

    // A list of language codes. Codes that no engine has are kept until the user chooses languages.
    const std::string& GetLanguages() const { return languages_; }
    void SetLanguages(std::string languages);
    // Returns the names of the languages, for a status bar.
    QString GetLanguageCaption() const;

    // Returns true if the word at the caret is marked, and then lists the suggestions for it.
    bool PreparePopup();
    // Checks the whole text. Returns false if the user has cancelled and does not want to go on.
    bool CheckBeforeSending();

signals:
    // The languages, or the switch for checking while typing.
    void Changed();

private:
    static const Command<SpellCommands> kCommands[];
    void SetAutoSpell(TProperty& on);
    void ChooseLanguages(TProperty& choice);
    void Check(TProperty& command);
    void TakeSuggestion(TProperty& choice);
    void SuggestMore(TProperty&);
    void AddWord(TProperty&);
    void IgnoreWord(TProperty&);
    void ChooseDictionary(TProperty& choice);
    void OpenDialog(TProperty& command);
    void DoNothing(TProperty&) {}

    std::vector<DynamicItem> Items(NameId query) override;
    LanguageIndexes Indexes() const { return centre_->ParseLanguageList(languages_); }
    std::string WordAtCaret() const;
    void ReplaceWordAtCaret(const std::string& text);

    Services& services_;
    TPropertyCollection& commands_;
    QWidget& owner_;
    const std::shared_ptr<TWMESpellCentre> centre_;
    SpellTarget* target_ = nullptr;
    std::shared_ptr<void> text_; // may be null
    std::string languages_;
    std::vector<std::string> suggestions_;
    CommandRunner<SpellCommands> runner_;
};

}
