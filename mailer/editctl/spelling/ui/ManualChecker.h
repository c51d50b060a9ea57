#pragma once

#include "editctl/spelling/SpellCentre.h"
#include "editctl/spelling/SpellTarget.h"

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::editctl {

struct ManualCheck {
    enum class End { Finished, Cancelled, NoLanguage };
    End end = End::Finished;
    int wordsChecked = 0, replacements = 0;
};

// Walks the words of a text, from its start or from the word at the caret, and asks the user about each
// misspelled one.
ManualCheck RunManualCheck(QWidget* owner, Services& services, TWMESpellCentre& centre,
                           const LanguageIndexes& languages, SpellTarget& text, bool fromCaret);

}
