#pragma once

#include <filesystem>

#include "backup/import/ImportSink.h"

// The stores of Outlook Express 4 (".mbx") and of versions 5 and 6 (".dbx").
namespace mailer::backup {

bool IsMbxFile(const std::filesystem::path& file);
Status ReadMbxMessages(const ByteFile& file, ImportSink& sink);

struct DbxFolder {
    std::uint32_t id = 0, parent = 0;
    std::string name, file;
};
// Appends the descriptions of "folders.dbx". After an error the list holds those that could be read.
Status ReadDbxFolders(const ByteFile& file, std::vector<DbxFolder>& folders);
Status ReadDbxMessages(const ByteFile& file, ImportSink& sink);

// Returns the folder tree of the store in a directory; nothing if there is none.
ImportFolders FindDbxFolders(const std::filesystem::path& directory);

}
