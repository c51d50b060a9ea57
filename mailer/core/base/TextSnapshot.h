#pragma once

#include <string>
#include <vector>

namespace mailer {

// Returns all texts in the current language, in an order that does not depend on the language.
std::vector<std::string> GetAllTexts();

}
