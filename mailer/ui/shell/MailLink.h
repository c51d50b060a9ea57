#pragma once

#include "message/text/Url.h"
#include "ui/shell/MessageWindows.h"

namespace mailer {

// Returns the new message that a mail link asks for. Without a text in the link, the template of the folder
// applies.
ComposeRequest RequestOfLink(const TURLMailTo& link, std::uint32_t folder);

}
