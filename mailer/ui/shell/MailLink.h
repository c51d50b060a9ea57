#pragma once

#include "message/text/Url.h"
#include "ui/shell/MessageWindows.h"

namespace mailer {

// Returns the new message that a mail link asks for. `shown` is the message that has the link, if any.
// Without a text in the link, the template of its folder applies.
ComposeRequest RequestOfLink(const TURLMailTo& link, MessageId shown);

}
