#pragma once

#include <string>
#include <string_view>

namespace mailer {

// Like FoldCase, but for comparing a searched text with another: composed and decomposed characters become
// the same, and so do i, I, and the Turkish dotless and dotted ones. The result may change with the program's
// version, so never store it.
std::string FoldForSearch(std::string_view text);

// Returns the text for comparing it with what the user types to find it. It is folded like FoldForSearch, and
// typographic apostrophes, and spaces and hyphens that do not break a line, become those of the keyboard.
// Invisible characters such as soft hyphens are removed, unless there is nothing else.
std::string FoldForFinding(std::string_view text);

}
