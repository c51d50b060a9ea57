/*
 * Puts an enciphering layer over an unnamed temporary file, and can have a callback fill it before
 * handing it out.
 */
#include "crypto/TemporaryFile.h"

#include "core/platform/File.h"
#include "crypto/EncipheredFile.h"

namespace mailer::crypto {

Result<std::shared_ptr<ByteFile>> MakeTemporaryFile() {
    auto plain = platform::File::Temporary();
    if (!plain) return plain.error();
    auto file = EncipheredFile::Create(std::move(*plain), *MasterKey::Random());
    if (!file) return file.error();
    return std::shared_ptr<ByteFile>(std::move(*file));
}

Result<std::shared_ptr<ByteFile>> WriteTemporaryFile(const std::function<Status(OutputStream&)>& write) {
    Result<std::shared_ptr<ByteFile>> file = MakeTemporaryFile();
    if (!file) return file;
    FileOutput output(**file);
    Status status = write(output);
    // Finish runs only after a successful write, and the file is returned only when both succeed.
    if (status) status = output.Finish();
    if (!status) return status.error();
    return file;
}

}
