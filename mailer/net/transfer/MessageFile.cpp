/*
 * Picks the buffer for a message in transit: up to and including 262144 expected bytes it is
 * memory, beyond that a temporary file.
 */
#include "net/transfer/MessageFile.h"

#include "crypto/TemporaryFile.h"

namespace mailer {

Result<std::shared_ptr<ByteFile>> MakeMessageFile(std::uint64_t expectedSize) {
    if (expectedSize <= kMaxMessageInMemory) return std::shared_ptr<ByteFile>(std::make_shared<MemoryFile>());
    return crypto::MakeTemporaryFile();
}

}
