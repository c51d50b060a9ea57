#pragma once

#include <string>

namespace mailer::net::testing {

// Returns a Dovecot configuration: all files in one folder, loopback only, no root and no delays, and then
// `own`. A line that starts with "2.3 " or "2.4 " counts only for that version. FillServerConfiguration
// replaces the placeholders.
std::string DovecotConfiguration(const std::string& own);

}
