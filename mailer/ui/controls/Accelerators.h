#pragma once

#include <QStringList>

namespace mailer {

// Gives the captions of one menu their accelerators, the letter after "&": as many of them as possible get
// one of their own. A caption keeps the one it brings, if it can; otherwise capitals and digits come first,
// then beginnings of words, then the other letters. One that can't have its own shares one. Letters that look
// alike when underlined (i, l, I) are not taken.
QStringList AssignAccelerators(const QStringList& captions);

}
