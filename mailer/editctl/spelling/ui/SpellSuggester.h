#pragma once

#include <QDialog>

#include "editctl/spelling/SpellCentre.h"

class QComboBox;
class QLineEdit;
class QListWidget;

namespace mailer {
struct Services;
}

namespace mailer::editctl {

// Returns the languages of the dictionaries, but the full name of each whose language is not unique.
std::vector<std::string> CaptionsOf(const std::vector<IWMEUserDictionary*>& dictionaries);

// The dialog "Spell checking", which asks about one misspelled word at a time. It remembers its position and
// its dictionary in the settings.
class TWMESpellSuggester final : public QDialog {
public:
    enum class Choice { Cancel, Added, Change, ChangeAll, Ignore, IgnoreAll };

    TWMESpellSuggester(QWidget* owner, Services& services, TWMESpellCentre& centre, LanguageIndexes languages,
                       bool hidesIgnore);

    Choice Ask(const QString& word);
    QString Replacement() const;
    // Whether the user has changed a dictionary or the options, so that the marks are out of date.
    bool HasChangedRules() const { return hasChangedRules_; }

private:
    void FillSuggestions(int depth);
    void ListDictionaries(int selected);
    void AddWord();

    Services& services_;
    TWMESpellCentre& centre_;
    const LanguageIndexes languages_;
    const std::vector<IWMEUserDictionary*> dictionaries_;
    QString firstWord_;
    bool hasChangedRules_ = false;
    QLineEdit *const word_, *const change_;
    QListWidget* const suggestions_;
    QComboBox* const dictionary_;
};

}
