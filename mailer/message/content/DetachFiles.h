#pragma once

#include <filesystem>
#include <functional>
#include <vector>

#include "core/base/Result.h"
#include "core/base/Streams.h"
#include "message/rfc822/LocalFiles.h"
#include "message/rfc822/Message.h"

// Moves attachments out of a message into files, and back. This happens only on the user's command.
namespace mailer {

// What happens when the folder already holds a file with the wanted name.
enum class NameConflict {
    Number,    // "report.pdf" is saved as "report1.pdf".
    Overwrite, // Files saved by the same call are still numbered.
    Skip,      // The attachment stays in the message.
};

// Saves parts of a stored message in the folder, and writes the message with the names of the files in place
// of their bodies. The files are found again if the folder is an account's attachment folder. A message
// without a name is saved as "00000001.EML". Signed parts are refused.
//
// Returns the files once they are on disk; after an error, no new file remains. The caller stores the output
// without stripping its local file names, and only then deletes the old message.
Result<std::vector<std::filesystem::path>> DetachAttachments(const TRFCMessage& message,
                                                             const std::vector<TRFCMessagePart>& parts,
                                                             const std::filesystem::path& folder,
                                                             OutputStream& output,
                                                             NameConflict conflict = NameConflict::Number);

struct InlineDetachOptions {
    std::filesystem::path folder;
    NameConflict conflict = NameConflict::Number;
    bool defer = false; // Nothing is saved; the files become MIME attachments of the message.
};

// Writes the message without the uuencoded files in its plain text. They are saved in the folder and listed
// in X-JOX-FILES. Returns the saved files, with the same guarantees as DetachAttachments.
Result<std::vector<std::filesystem::path>> DetachInlineFiles(const TRFCMessage& message,
                                                             const InlineDetachOptions& options,
                                                             OutputStream& output);

// Some mail programs replace attachments with lines such as `ATTACHMENT CONVERTED: "C:\ATTACH\x.doc"`.
// Returns the files named in such lines that are in an attachment folder, each once, for the user to choose
// from.
std::vector<std::filesystem::path> FindConvertedFiles(const TRFCMessage& message,
                                                      const LocalFileFinder& finder);
// Writes the message with the chosen files attached and their lines removed.
Status ReattachConvertedFiles(const TRFCMessage& message, const LocalFileFinder& finder,
                              const std::vector<std::filesystem::path>& files, OutputStream& output);

}
