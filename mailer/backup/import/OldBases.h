#pragma once

#include <filesystem>
#include <set>

#include "backup/import/ImportSink.h"

// Message files of this program's own making. The source files are never changed.
namespace mailer::backup {

// Reads a ".MSB" file. Messages that are also in the base "MESSAGES" beside it are skipped.
Status ImportOldMessageBase(const std::filesystem::path& file, ImportSink& sink);

// `present` holds the Message-ID and the two dates of each message to skip.
using MsbKey = std::tuple<std::string, std::int64_t, std::int64_t>;
Status ReadMsbMessages(const ByteFile& file, const std::set<MsbKey>& present, ImportSink& sink);

// Reads the data file of a message base, plain or enciphered, with its flags, tags and memos.
Status CopyMessageBase(const std::filesystem::path& file, ImportSink& sink);

}
