#pragma once

#include <filesystem>
#include <stop_token>
#include <vector>

#include "editor/draft/Assembly.h"
#include "message/content/MsgContent.h"

// A message that was being written when the program ended. Its Outbox is on a server that may not answer in
// time, so it is first kept in an enciphered file of the account, which the next start opens in an editor.
namespace mailer::editor {

struct UnsavedMessage {
    Ref<TMsgContent> content;
    std::string extra;         // see EncodeExtra
    std::string storedVersion; // The "msgid:" link of the stored message that it replaces, or empty.
    std::int32_t event = 0;    // of that version
};

// Returns the path of the new file. `storedVersion` and `event` are those of UnsavedMessage. Any thread.
Result<std::filesystem::path> KeepUnsaved(StoredFiles& files, AssemblyRequest request, const MakerHelp& help,
                                          const std::string& storedVersion, std::int32_t event,
                                          std::stop_token stop);

std::vector<std::filesystem::path> FindUnsaved(const TUser& account);
Result<UnsavedMessage> ReadUnsaved(StoredFiles& files, const std::filesystem::path& path);

}
