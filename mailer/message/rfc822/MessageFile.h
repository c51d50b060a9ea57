#pragma once

#include <chrono>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/rfc822/HeaderFields.h"

namespace mailer {

// Returns an error if the file is in Outlook's own format, which has the extension of message files. Read as
// a message, it would have no header.
Status CheckMessageFile(const ByteFile& file);

// Returns when the message arrived: the time of its topmost Received field, else its Date. Without either,
// returns `otherwise`.
std::chrono::sys_seconds FindArrivalTime(const ByteFile& message, std::chrono::sys_seconds otherwise = {});
std::chrono::sys_seconds FindArrivalTime(const HeaderFields& fields, std::chrono::sys_seconds otherwise = {});

}
