#pragma once

#include <QString>
#include <vector>

#include "ui/definitions/Properties.h"

class QWidget;

namespace mailer {
class Settings;
}

// The macros that the menus of the template frame insert.
namespace mailer::templates {

// Returns the entries of "TextMacros", "SenderMacros", "RcptMacros", "DefineMacros" or "MiscMacros".
std::vector<DynamicItem> GetMacroItems(NameId query);
// Returns the text that an entry with this value inserts.
QString GetMacroText(PropertyValue value);

// Asks for files and returns the macros that use them; empty if the user cancels. `kind` is the id of
// "attach", "include", "put" or "cookie".
QString AskForFileMacros(NameId kind, Settings& settings, QWidget* owner);
// `charset` may be empty.
QString MakeFileMacros(const std::string& macro, const QStringList& files, const std::string& charset);

}
