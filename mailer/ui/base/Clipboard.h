#pragma once

#include <QClipboard>
#include <QString>

class QMimeData;

// Reading the clipboard waits for the program that owns it. So it is read when the user pastes, never to find
// out whether a command can be offered. Main thread.
namespace mailer {

// Returns false if the program that owns the clipboard does not answer within a second. Qt would wait for
// five seconds, and do so again for each format.
bool IsClipboardAnswering(QClipboard::Mode mode = QClipboard::Clipboard);

// Returns what is on the clipboard, or null if there is nothing or its owner does not answer.
const QMimeData* ReadClipboard(QClipboard::Mode mode = QClipboard::Clipboard);
QString ReadClipboardText();

}
