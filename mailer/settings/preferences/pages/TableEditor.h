#pragma once

#include <functional>
#include <string>

#include "message/charsets/UserCharsets.h"

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::preferences {

// Runs the dialog "Edit Translation Table" and returns true after OK. `isTaken` is asked about a changed
// name.
bool EditCharsetTable(Services& services, QWidget* owner, UserCharset& table,
                      std::function<bool(const std::string& name)> isTaken);

}
