#pragma once

#include <string>
#include <string_view>

namespace mailer {

// Like FoldCase, but for comparing a searched text with another: composed and decomposed characters become
// the same, and so do i, I, and the Turkish dotless and dotted ones. The result may change with the program's
// version, so never store it.
std::string FoldForSearch(std::string_view text);

}
