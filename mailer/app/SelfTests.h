#pragma once

#include <string_view>

namespace mailer {

// Checks the algorithms that stored and sent mail depends on against known answers, in case a system library
// is broken. Returns the name of the first test that fails; empty if all pass. Any thread.
std::string_view RunSelfTests();

}
