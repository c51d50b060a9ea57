#pragma once

#include "net/transfer/MailJob.h"

// The form in which a message is uploaded to a server.
namespace mailer::imap {

// Returns the verified text of a stored message. Local files that it only names are put into it, because
// other computers could not reach them.
Result<std::shared_ptr<const ByteFile>> ReadForUpload(FolderHandle& folder, MessageNumber number,
                                                      const TransferContext& context);

// Returns the file itself if every line feed follows a carriage return, otherwise a corrected copy. Servers
// refuse or rewrite other line ends.
Result<std::shared_ptr<const ByteFile>> WithNetworkLineEnds(std::shared_ptr<const ByteFile> file);

}
