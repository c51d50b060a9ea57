#pragma once

#include <string>
#include <string_view>

namespace mailer {

// Like FoldCase, but for comparing a searched text with another: composed and decomposed characters become
// the same, and so do i, I, and the Turkish dotless and dotted ones. The result may change with the program's
// version, so never store it.
std::string FoldForSearch(std::string_view text);

// The same for what the user types to find a text. Characters that programs put into texts are like those on
// the keyboard: typographic apostrophes, and spaces and hyphens that do not break a line. What cannot be
// seen, such as a soft hyphen, does not count, unless there is nothing else.
std::string FoldForFinding(std::string_view text);

}
