#pragma once

#include <QStringList>
#include <string>
#include <vector>

#include "ui/shell/MessageId.h"

namespace mailer {
struct Services;
}

// Messages as files for other programs.
namespace mailer::msglist {

// Writes each message as an ".eml" file, named by its subject, into this run's private folder, and returns
// the paths. The files are removed after five minutes, or when the program ends. The user is told
// about messages that are held only in part or cannot be written.
QStringList WriteDraggedMessages(Services& services, const std::vector<MessageId>& messages);

// Returns the report about messages that were not written, from one line for each.
std::string DescribeSkipped(std::vector<std::string> lines);

// Returns a safe file name, without an extension, for a message with this subject.
std::string FileStemOfSubject(std::string subject);

}
