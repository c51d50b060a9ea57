#pragma once

#include "core/base/Result.h"
#include "core/base/Streams.h"

namespace mailer {

// Returns an error if the file is in Outlook's own format, which has the extension of message files. Read as
// a message, it would have no header.
Status CheckMessageFile(const ByteFile& file);

}
