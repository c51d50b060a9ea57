#pragma once

#include <QStringList>

namespace mailer {

struct Services;
class TMailFolder;

// Stores each file as one message of the folder, in the background, and reports the files that failed. The
// files are left in place. For an account's root folder the messages go to its Inbox.
void ImportMessageFiles(Services& services, TMailFolder& folder, const QStringList& files);

// Asks for the files first.
void ChooseAndImportMessageFiles(Services& services, TMailFolder& folder);

// Imports the files if all are messages; otherwise starts a new message with them attached.
void TakeDroppedFiles(Services& services, TMailFolder* folder, const QStringList& files);

}
