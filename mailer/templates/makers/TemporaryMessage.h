#pragma once

#include <functional>
#include <memory>

#include "core/base/Streams.h"

namespace mailer::templates {

// Lets `write` fill an enciphered temporary file, and returns that file.
Result<std::shared_ptr<ByteFile>> WriteTemporaryMessage(const std::function<Status(OutputStream&)>& write);

}
