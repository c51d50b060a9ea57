#pragma once

#include <functional>
#include <memory>

#include "core/base/Streams.h"

namespace mailer::crypto {

// Returns an empty file without a name, enciphered with a random key that exists only in memory. Use it for
// every temporary copy of mail.
Result<std::shared_ptr<ByteFile>> MakeTemporaryFile();

// Lets `write` fill such a file, and returns the file.
Result<std::shared_ptr<ByteFile>> WriteTemporaryFile(const std::function<Status(OutputStream&)>& write);

}
