#pragma once

#include <chrono>
#include <filesystem>
#include <functional>
#include <mutex>
#include <span>
#include <string_view>
#include <vector>

#include "core/StoredFiles.h"

namespace mailer::imap {

// The messages of an account's server folders that are no new mail any more.
//
// When another program copies or moves a message, or renames its folder, the message appears in a listing as
// if it had just arrived. It is recognised by what all its copies on a server have in common. The list is
// kept in a file, because the message bases forget a message when they are compacted. Safe from any thread
// but the main one.
class KnownMessages {
public:
    using Key = std::uint64_t;
    static Key KeyOf(std::string_view messageId, std::uint64_t size, std::chrono::sys_seconds received);
    // The same without the size, unless there is no Message-ID.
    static Key LooseKeyOf(std::string_view messageId, std::uint64_t size, std::chrono::sys_seconds received);

    // `file` returns the present path. `readStored` returns the messages that are stored already; it is
    // called if there is no file yet.
    KnownMessages(StoredFiles& files, std::function<std::filesystem::path()> file,
                  std::function<std::vector<Key>()> readStored)
        : files_(files), file_(std::move(file)), readStored_(std::move(readStored)) {}

    bool Contains(Key key);
    // For the notes and changes that follow a stored message. Some servers only estimate sizes, and a message
    // gets its true one when its text is fetched. Only for such a message does this return the loose key,
    // because several messages with the same Message-ID can arrive in the same second.
    Key NotesKeyOf(std::string_view messageId, std::uint64_t size, std::chrono::sys_seconds received);
    void Add(std::vector<Key> keys);

private:
    void Load();
    void Merge(std::vector<Key> keys);
    Status Append(std::span<const Key> keys);

    StoredFiles& files_;
    const std::function<std::filesystem::path()> file_;
    const std::function<std::vector<Key>()> readStored_;
    std::mutex mutex_; // Guards everything below, and the file.
    bool isLoaded_ = false, mayWrite_ = false;
    std::vector<Key> keys_; // Ascending.
};

}
