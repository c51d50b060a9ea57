#pragma once

#include <filesystem>
#include <functional>
#include <string>

#include "core/DataFiles.h"
#include "filters/rules/FilterAction.h"
#include "message/content/MsgContent.h"

// The files that rules write for other programs. Each function returns only after its data is on disk.
namespace mailer::filters {

// Expands a stored path. `expand` must turn every macro result into one safe name. The result always is
// inside the folder that the path names before its first macro; a path that begins with a macro is taken as
// relative to `defaultFolder`.
Result<std::filesystem::path> ExpandOutputPath(std::string_view stored, const PathMacros& macros,
                                               const std::filesystem::path& defaultFolder,
                                               const std::function<std::string(std::string_view)>& expand);

// `options` are ExportSettings::Option bits. `formatText` is called for the plain-text format only.
Status SaveMessageToFile(const TMsgContent& message, std::filesystem::path file, unsigned options,
                         const std::function<Result<std::string>()>& formatText);

// Writes the message as an entry of a Unix mailbox. Not synced.
Status WriteMailboxEntry(const TMsgContent& message, bool isFirst, OutputStream& output);

// Writes the message as it is stored. Not synced.
Status WriteRawMessage(const TRFCMessage& message, const std::filesystem::path& file);

// Saves every attachment that has a name. One that cannot be saved does not keep the others from being saved;
// the first error is returned.
Status SaveAttachments(const TMsgContent& message, const std::filesystem::path& folder,
                       ExtractSettings::IfExists ifExists);

}
