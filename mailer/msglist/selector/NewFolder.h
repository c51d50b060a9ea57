#pragma once

#include <functional>
#include <string>

#include "core/base/Result.h"

namespace mailer {

class TMailFolder;
class TUser;

// Changes the folders of accounts that keep them on a server. The functions return at once, report failures
// to the user themselves, and update the folder tree when the server has answered. Main thread only.
class ServerFolderCommands {
public:
    // Gets the new folder, or null after a failure.
    using Created = std::function<void(const TMailFolder*)>;
    virtual void Create(TMailFolder& parent, const std::string& name, Created done = {}) = 0;
    virtual void Rename(TMailFolder& folder, const std::string& name) = 0;
    // Calls `allowed` unless the server says that the folder, or one below it, has to stay.
    virtual void CheckDeletion(TMailFolder& folder, std::function<void()> allowed) = 0;
    // Deletes the folder with its subfolders and messages. The user has already confirmed it.
    virtual void Delete(TMailFolder& folder) = 0;
    // Discards the account's list of folders and fetches it again.
    virtual void ResetFolderList(TUser& account) = 0;

protected:
    ~ServerFolderCommands() = default;
};

// The IMAP feature installs its implementation at start-up and removes it with null.
void SetServerFolderCommands(ServerFolderCommands* commands);
// Returns the implementation if the folder, or the account of a root folder, is on a server; otherwise null.
ServerFolderCommands* ServerCommandsFor(const TMailFolder& folder);

// Checks the name that the user gives a folder on this computer.
Status CheckFolderName(std::string_view name);

}
