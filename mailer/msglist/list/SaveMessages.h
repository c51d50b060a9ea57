#pragma once

#include <vector>

#include "ui/shell/MessageId.h"

class QWidget;

namespace mailer {
struct Services;
}

namespace mailer::msglist {

enum class SaveMode { Ask, MsgFiles, EmlFiles, Mailbox };

// Asks where the messages are to go, and writes them in the background under a progress window. Reports those
// that could not be written.
void SaveMessages(Services& services, std::vector<MessageId> messages, SaveMode mode, QWidget* owner);

}
