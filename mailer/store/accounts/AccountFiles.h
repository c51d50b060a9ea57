#pragma once

#include <filesystem>
#include <string_view>
#include <vector>

#include "core/DataFiles.h"
#include "core/base/Result.h"

// Tells the program's own files from others, for directories that the user chose and may share.
namespace mailer {

// The messages of an account's server folders that are no new mail any more.
inline constexpr DataFile kKnownServerMessages{"ACCOUNT.IMK", "ACCOUNT.EMK"};

// The messages of an account that are to be sent now. See SendRequests.
inline constexpr DataFile kSendRequests{"ACCOUNT.SRQ", "ACCOUNT.ERQ"};

// Returns as many entries as can be read. Unlike a directory iterator, it does not throw.
std::vector<std::filesystem::directory_entry> ListDirectory(const std::filesystem::path& directory);

// Messages that were being written when the program ended. A number follows the name of each file.
inline constexpr DataFile kUnsavedMessages{"ACCOUNT.UNS", "ACCOUNT.ENS"};

// Returns true for the files in an account's directory, including their previous and dated copies.
bool IsAccountFile(std::string_view name);
// Returns true for the names that the program gives the directories of message bases, such as "0A1B2C3D.4E5".
bool IsBaseName(std::string_view name);
// Returns true for the files of a message base, including those that a repair leaves.
bool IsBaseFile(std::string_view name);
// The directory in an account's directory that holds attachments stored as files.
inline constexpr std::string_view kAttachmentDirectory = "Attach";
// A data file in the directory of a message base whose folder the user removed on purpose. It holds the
// folder's former path, and keeps the recovery at start-up from bringing the folder back.
inline constexpr std::string_view kLeftFolderFile = "FOLDER.EFT";
// Deletes these files, and the directory if nothing else is in it.
void RemoveBaseFiles(const std::filesystem::path& directory);
// The data folder is the program's own, so there an account also owns logs, and directories with ordinary
// names.
enum class Place { DataFolder, Elsewhere };
Place PlaceOf(const std::filesystem::path& dataFolder, const std::filesystem::path& home);
// Returns the directories whose message bases RemoveAccountFiles deletes, those below before those above.
std::vector<std::filesystem::path> FindBaseDirectories(const std::filesystem::path& home, Place place);
// Deletes an account's files from its directory, and the directory if nothing else is in it.
Status RemoveAccountFiles(const std::filesystem::path& home, Place place);

}
