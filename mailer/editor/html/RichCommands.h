#pragma once

#include "editor/controls/EditCtl.h"

namespace mailer::editor {

class RichEdit;

// Runs a command that needs nothing but the control; others are ignored. `source` holds the chosen value of a
// formatting command. Without it, bold, italic and underline are toggled.
void RunRichCommand(RichEdit& editor, EditCommand command, const TProperty* source);

bool GetRichState(const RichEdit& editor, EditState state);

}
