#pragma once

class QWidget;

namespace mailer {
class TConfigDB;
}

namespace mailer::editctl {

class TWMESpellCentre;

// Runs the dialog "Edit Dictionaries". Returns true if a dictionary was changed.
bool ShowDictionaryEditor(QWidget* owner, TWMESpellCentre& centre, TConfigDB& config);

// Runs the dialog "Spell Checking Options". Returns true after OK, which applies and stores the options.
bool ShowSpellOptions(QWidget* owner, TWMESpellCentre& centre, TConfigDB& config);

}
