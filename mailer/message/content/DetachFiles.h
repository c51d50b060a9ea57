#pragma once

#include <filesystem>
#include <functional>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/Message.h"

// Attachments that lie in files of their own instead of in their message. This happens only on the user's
// command, never while a message is stored.
namespace mailer {

// Saves parts of a stored message in the folder, and writes the message without their bodies. In their place
// it names the files, which are found again when the folder is an attachment folder of an account. Gives the
// files, which are on the disk then; after an error there are none. Parts of a signed text are refused.
//
// The caller stores what was written and deletes the old message only after that.
Result<std::vector<std::filesystem::path>> DetachAttachments(const TRFCMessage& message,
                                                             const std::vector<TRFCMessagePart>& parts,
                                                             const std::filesystem::path& folder,
                                                             OutputStream& output);

// Some mail programs replace attachments by lines `ATTACHMENT CONVERTED: "C:\ATTACH\x.doc"`. These are the
// files that such lines name and that lie in an attachment folder, each once, to be shown to the user...
std::vector<std::filesystem::path> FindConvertedFiles(const TRFCMessage& message,
                                                      const LocalFileFinder& finder);
// ...who says which come back into the message. Their lines go, all others stay.
Status ReattachConvertedFiles(const TRFCMessage& message, const LocalFileFinder& finder,
                              const std::vector<std::filesystem::path>& files, OutputStream& output);

}
