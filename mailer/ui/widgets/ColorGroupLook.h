#pragma once

#include "store/config/ColorGroups.h"
#include "ui/tree/TreeColumns.h"

// Draws the rows of a tree view in the colours and font of a colour group.
namespace mailer {

// Returns the group's font, derived from the font of the list.
QFont FontOfGroup(const TColorGroup& group, const QFont& base, bool unread);
// Returns the height of one line in the group's font. Callers keep the result for each group.
int GetTextHeight(const TColorGroup& group, const QFont& base);

// For TXTVColumns::GetRowLook(). Colours that the group leaves at their default keep following the theme.
void ApplyColorGroup(const TColorGroup& group, bool unread, const QFont& base, TreeLook& look);

}
