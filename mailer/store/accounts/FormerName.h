#pragma once

#include "core/Property.h"

namespace mailer::AccountProperty {

// Set while the account's own rules may still name its folders by the name that it had before. Another
// account has that name now.
inline constexpr Property<std::string> FormerName{33331, "FormerName"};

}
