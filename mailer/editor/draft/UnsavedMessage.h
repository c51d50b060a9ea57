#pragma once

#include <filesystem>
#include <stop_token>
#include <vector>

#include "editor/draft/Assembly.h"
#include "message/content/MsgContent.h"

// A message that was being written when the program ended. Its Outbox is on a server that may not answer in
// time, or on a full disk, so it is kept in an enciphered file, which the next start opens in an editor.
namespace mailer::editor {

struct UnsavedMessage {
    Ref<TMsgContent> content;
    std::string extra;                // see EncodeExtra
    std::string storedVersion;        // The "msgid:" link of the stored message that it replaces, or empty.
    std::int32_t event = 0;           // of that version
    std::filesystem::path dataFolder; // in which it was written
};

// Where the file may be: only in the account's directory, or on any disk with enough space.
enum class UnsavedPlace { Account, AnyDisk };

// Returns the path of the new file. `storedVersion` and `event` are those of UnsavedMessage. Any thread.
Result<std::filesystem::path> KeepUnsaved(StoredFiles& files, AssemblyRequest request, const MakerHelp& help,
                                          const std::string& storedVersion, std::int32_t event,
                                          UnsavedPlace place, std::stop_token stop);

// Those outside of the account's directory may belong to another data folder, and then have another key.
std::vector<std::filesystem::path> FindUnsaved(const TUser& account);
Result<UnsavedMessage> ReadUnsaved(StoredFiles& files, const std::filesystem::path& path);
// Returns whether the message was written in another data folder that still exists, and opens there at the
// next start. A copy of a data folder has the same accounts and the same key.
bool BelongsToOtherFolder(const UnsavedMessage& message, const std::filesystem::path& dataFolder);

}
