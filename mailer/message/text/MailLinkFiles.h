#pragma once

#include <string>
#include <string_view>
#include <vector>

namespace mailer {

// Returns the files that a mailto link names for attaching: paths or "file:" URLs. Some programs hand files
// over in this way, but any web page and message can do so too. Attach them only if the user agrees.
std::vector<std::string> FilesOfMailLink(std::string_view url);

}
