#pragma once

#include "core/Property.h"

namespace mailer::AccountProperty {

// The name of the account before it came back under another one. Set until its own rules, which may name its
// folders by it, have followed. Another account may have that name now.
inline constexpr Property<std::string> FormerName{33331, "FormerName"};

}
