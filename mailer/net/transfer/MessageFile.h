#pragma once

#include <algorithm>
#include <cstdint>
#include <memory>

#include "core/base/Streams.h"

namespace mailer {

// Messages up to this size are held in memory while they are transferred.
inline constexpr std::uint64_t kMaxMessageInMemory = 256 * 1024;

// Servers may list rough sizes. Returns the size beyond which a reply counts as endless.
constexpr std::uint64_t LargestPlausibleSize(std::uint64_t listed) {
    constexpr std::uint64_t kMaxMistake = 32 << 20;
    return std::min(listed, UINT64_MAX / 8) * 4 + kMaxMistake;
}

// Returns a temporary file for a message in transit. On disk it is enciphered with a key of its own.
Result<std::shared_ptr<ByteFile>> MakeMessageFile(std::uint64_t expectedSize);

}
