#pragma once

#include <cstdint>
#include <memory>

#include "core/base/Streams.h"

namespace mailer {

// Messages up to this size are held in memory while they are transferred.
inline constexpr std::uint64_t kMaxMessageInMemory = 256 * 1024;

// Returns a temporary file for a message in transit. On disk it is enciphered with a key of its own.
Result<std::shared_ptr<ByteFile>> MakeMessageFile(std::uint64_t expectedSize);

}
