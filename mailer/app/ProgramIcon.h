#pragma once

#include <QIcon>

namespace mailer {

// The one picture that no icon theme has.
QIcon ProgramIcon();

}
