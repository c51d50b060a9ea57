#include "templates/makers/TemporaryMessage.h"

#include "core/platform/File.h"
#include "crypto/EncipheredFile.h"

namespace mailer::templates {

Result<std::shared_ptr<ByteFile>> WriteTemporaryMessage(const std::function<Status(OutputStream&)>& write) {
    auto plain = platform::File::Temporary();
    if (!plain) return plain.error();
    auto file = crypto::EncipheredFile::Create(std::move(*plain), *crypto::MasterKey::Random());
    if (!file) return file.error();
    FileOutput output(**file);
    Status status = write(output);
    if (status) status = output.Finish();
    if (!status) return status.error();
    return std::shared_ptr<ByteFile>(std::move(*file));
}

}
