#pragma once

#include <QUrl>

namespace mailer {

// Returns whether the desktop knows a program that opens this file or link. Starting one reports success even
// if there is none. True where the desktop itself offers to choose a program.
bool HasProgramFor(const QUrl& url);

// Opens the file or link with the desktop's program for it. Returns whether the program was started.
bool OpenWithDesktop(const QUrl& url);

}
