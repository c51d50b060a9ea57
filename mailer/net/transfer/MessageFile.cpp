#include "net/transfer/MessageFile.h"

#include "core/platform/File.h"
#include "crypto/EncipheredFile.h"

namespace mailer {

Result<std::shared_ptr<ByteFile>> MakeMessageFile(std::uint64_t expectedSize) {
    if (expectedSize <= kMaxMessageInMemory) return std::shared_ptr<ByteFile>(std::make_shared<MemoryFile>());
    auto file = platform::File::Temporary();
    if (!file) return file.error();
    auto enciphered = crypto::EncipheredFile::Create(std::move(*file), *crypto::MasterKey::Random());
    if (!enciphered) return enciphered.error();
    return std::shared_ptr<ByteFile>(std::move(*enciphered));
}

}
