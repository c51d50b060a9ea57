#pragma once

#include <filesystem>
#include <string>
#include <vector>

#include "core/Ref.h"
#include "core/StoredFiles.h"

// The message bases of folders that are no longer in the tree. A thread notes their messages as deleted in
// the account's list of received mail (store/accounts/ReceivedList.h), and then deletes their files.
//
// Until then, the directory of such a base has a name that ends with GetDeletedSuffix(). If the program is
// killed, the next start finds it by that.
namespace mailer {

class TMailFolder;
class TUser;

// Returns what to append to the name of the folder's directory.
std::string GetDeletedSuffix(const TMailFolder& folder);
bool IsDeletedBase(const std::filesystem::path& directory);
// Returns the directory's name without the suffix.
std::string GetNameBeforeDeletion(const std::filesystem::path& directory);

// Takes directories that have got the suffix. Also deletes the one above, if nothing is left in it. Call
// AwaitDeletedBases() before `files` is destroyed. Any thread.
void DeleteBases(StoredFiles& files, Ref<TUser> account, std::vector<std::filesystem::path> directories);
// Returns when the lists of received mail tell which messages were deleted with their folders. Any thread.
void AwaitDeletedBases();

}
