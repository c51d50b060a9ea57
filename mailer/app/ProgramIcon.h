#pragma once

#include <QIcon>

namespace mailer {

// Returns the program's own icon.
QIcon ProgramIcon();

}
