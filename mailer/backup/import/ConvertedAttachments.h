#pragma once

#include <filesystem>
#include <memory>

#include "core/base/Streams.h"

namespace mailer::backup {

// Eudora saves attachments as files and leaves a multipart header over a plain body, with a line
// `Attachment converted: "path"` for each. This returns a proper multipart with the files of those names in
// `directory`; the paths themselves are never used. Any other message is returned unchanged.
Result<std::shared_ptr<const ByteFile>> RebuildConvertedAttachments(std::shared_ptr<const ByteFile> message,
                                                                    const std::filesystem::path& directory);

}
